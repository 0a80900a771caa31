import { desktopBridge } from '../desktop-bridge.ts'

/** The page is only shown where the bridge has them. */
export const files = () => {
  const bridge = desktopBridge()?.files
  if (!bridge) throw new Error('Files are not available.')
  return bridge
}
