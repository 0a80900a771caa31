import type { Sender } from '../../platform/index.ts'

const viewChanged = () => new Error('Document output was canceled because this view changed.')

/** Watches the page that asked for a document. The screens change their route within the page, and that counts too. */
export interface ViewGuard {
  assertCurrent(): void
  dispose(): void
}

export const outputNavigationGuard = ({ window }: Pick<Sender, 'window'>): ViewGuard => {
  if (window.destroyed) throw viewChanged()
  const { url } = window
  let changed = false
  const change = () => {
    changed = true
  }
  const stops = [window.on('navigated', change), window.on('crashed', change), window.on('closed', change)]
  return {
    assertCurrent() {
      if (changed || window.destroyed || window.url !== url) throw viewChanged()
    },
    dispose() {
      for (const stop of stops) stop()
    },
  }
}
