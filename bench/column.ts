/*
 * Reads one column of pixels from the root window of an X11 display and tells whether enough of
 * them are green. Each `isGreen` takes a new picture over the connection that `connect` has
 * opened.
 */
import { answered, X11 } from '../platform/linux/x11.ts'

const GREEN_PIXELS = 20

/** The display's middle column of pixels. */
export class Column {
  private constructor(private readonly x: X11) {}

  static async connect(display: string): Promise<Column> {
    return new Column(await X11.connect(display))
  }

  /** Whether it shows a green button. */
  async isGreen(): Promise<boolean> {
    const { client, root, screen } = this.x
    const { data } = await answered<{ data: Uint8Array }>(answer =>
      client.GetImage(2, root, screen.pixel_width >> 1, 0, 1, screen.pixel_height, 0xffffffff, answer),
    )
    let count = 0
    for (let at = 0; at + 3 < data.length; at += 4) {
      const [blue = 0, green = 0, red = 0] = data.subarray(at, at + 3)
      // For example rgb(4,128,61) counts: 128 is above 80, 64 and 101.
      if (green > 80 && green > red + 60 && green > blue + 40) count++
    }
    return count >= GREEN_PIXELS
  }

  close(): void {
    this.x.client.terminate()
  }
}
