/** In UTF-16 units. */
export const jsonLength = (value: unknown): number => JSON.stringify(value).length

/** In bytes of UTF-8, as the body travels. */
export const jsonBytes = (value: unknown): number => Buffer.byteLength(JSON.stringify(value))
