/** As the `ref` of what answers a press and may stand above or below the part of the page that is seen. */
export const comeIntoView = (element: HTMLElement | null) => {
  if (!element) return
  // It doesn't touch the edge.
  element.style.scrollMarginBlock = 'var(--space-4)'
  element.scrollIntoView?.({ block: 'nearest' })
}
