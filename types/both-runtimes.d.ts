// What Node.js and the browser both have and the language's own library does not name.
declare class URLSearchParams {
  constructor(init?: string | Record<string, string>)
  /**
   * Null means that the name is absent; a name without a value gives an empty text.
   */
  get(name: string): string | null
  set(name: string, value: string): void
  toString(): string
}

declare class URL {
  /**
   * Throws on an address that can't be parsed; `canParse` tells beforehand without throwing.
   */
  constructor(url: string, base?: string | URL)
  static canParse(url: string): boolean
  readonly origin: string
  readonly searchParams: URLSearchParams
  hash: string
  host: string
  hostname: string
  href: string
  password: string
  pathname: string
  port: string
  /**
   * Includes the colon, as in "https:".
   */
  protocol: string
  search: string
  username: string
  toString(): string
}

declare class TextEncoder {
  encode(text: string): Uint8Array
}

declare class TextDecoder {
  /**
   * With `fatal`, malformed bytes throw instead of becoming replacement characters.
   */
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean })
  decode(bytes: Uint8Array): string
}

declare function btoa(binary: string): string
declare function atob(base64: string): string
