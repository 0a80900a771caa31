// The first picture waits for this font. It is asked for here since the browser notes which script asks, and reads all of
// that script again to tell the place.
document.fonts.load('14px "IBM Plex Sans Variable"')
