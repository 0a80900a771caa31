// The first pattern that fits wins, so the narrower one comes first.
declare module '*.module.css' {
  const names: Readonly<Record<string, string>>
  export default names
}
declare module '*.css' {}
declare module '*.svg' {
  const address: string
  export default address
}
declare module '@fontsource-variable/ibm-plex-sans' {}
