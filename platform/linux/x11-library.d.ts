/**
 * Types the library's export as unknown, so its user must cast it.
 */
declare module 'x11' {
  const library: unknown
  export default library
}
