/** As the `ref` of what answers a press and may stand above or below the part of the page that is seen. */
export const comeIntoView = (element: HTMLElement | null) => element?.scrollIntoView?.({ block: 'nearest' })
