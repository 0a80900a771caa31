/*
 * Hands out the bridge's calls for files, asking for the bridge at each use.
 */
import { desktopBridge } from '../desktop-bridge.ts'

export const files = () => desktopBridge().files
