// Layers opened from different places don't know of each other: only the one in front may take an Escape or a press
// beside it. The page itself holds them in the order of their opening.

const taken = new WeakSet<Event>()
const layers = () => [...document.querySelectorAll<HTMLElement>('[data-layer]:not([data-ending-style])')]

/** The second press of a double click beside a layer is that of somebody who opened it by the first. */
const endsDoubleClick = (event: Event) => event instanceof MouseEvent && event.detail > 1

/** Whether a layer may close on this event, which then closes no other. */
export const closesFront = (layer: Element | null, event: Event): boolean => {
  const front = layers().at(-1)
  if (taken.has(event) || endsDoubleClick(event) || (front && front !== layer)) return false
  taken.add(event)
  return true
}

export const layerBelow = (layer: Element | null): HTMLElement | undefined =>
  layers()
    .filter(one => one !== layer)
    .at(-1)
