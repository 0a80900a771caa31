import { useEffect, useEffectEvent, useState } from 'react'

/** Shared by every panel of the page: one request at a time, and only the newest expansion may open. */
export const fullscreenLayer: { request: Promise<boolean> | null; expansion: object | null } = {
  request: null,
  expansion: null,
}

const root = () => document.documentElement
const isFull = () => document.fullscreenElement === root()
const leaveFull = () => void document.exitFullscreen().catch(() => undefined)

const askForFull = (): void => {
  const request = root()
    .requestFullscreen()
    .then(
      () => true,
      () => false,
    )
  fullscreenLayer.request = request
  void request.then(() => {
    fullscreenLayer.request = null
  })
}

/**
 * Whether the panel covers the window now. With the avatar it takes the whole screen, if the user has just done
 * something; whatever the browser makes of that, the panel opens, and a screen that was taken too late is given back.
 */
export const useFullWindow = (expanded: boolean, hasAvatar: boolean, onLeft: () => void): boolean => {
  const [isOpen, setIsOpen] = useState(false)
  const left = useEffectEvent(onLeft)
  useEffect(() => {
    if (!expanded) return
    const expansion = {}
    fullscreenLayer.expansion = expansion
    let isUndone = false
    /** The screen belongs to this panel. */
    let owns = false
    const open = () => {
      if (!isUndone && fullscreenLayer.expansion === expansion) setIsOpen(true)
    }

    const mayTakeScreen =
      hasAvatar && navigator.userActivation?.isActive && 'requestFullscreen' in root() && !document.fullscreenElement
    if (mayTakeScreen && !fullscreenLayer.request) askForFull()
    const { request } = fullscreenLayer
    const changed = () => {
      if (request && isFull()) owns = true
      else if (owns && !document.fullscreenElement) {
        owns = false
        left()
      }
    }
    document.addEventListener('fullscreenchange', changed)
    if (request)
      void request.then(entered => {
        const isTaken = entered && isFull()
        if (isUndone) {
          if (isTaken && !fullscreenLayer.expansion) leaveFull()
          return
        }
        owns = isTaken && hasAvatar
        if (isTaken && !hasAvatar) leaveFull()
        open()
      })
    else open()

    return () => {
      isUndone = true
      if (fullscreenLayer.expansion === expansion) fullscreenLayer.expansion = null
      document.removeEventListener('fullscreenchange', changed)
      setIsOpen(false)
      if (owns && isFull()) leaveFull()
    }
  }, [expanded, hasAvatar])
  return isOpen
}
