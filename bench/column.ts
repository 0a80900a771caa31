interface XClient {
  GetImage(
    format: 2,
    drawable: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    answer: (failure: unknown, image: { data: Uint8Array }) => void,
  ): void
  terminate(): void
}

interface XScreen {
  root: number
  pixel_width: number
  pixel_height: number
}

const GREEN_PIXELS = 20

/** The display's middle column of pixels. */
export class Column {
  private constructor(
    private readonly client: XClient,
    private readonly screen: XScreen,
  ) {}

  static async connect(display: string): Promise<Column> {
    const library = (await import('x11')).default as { createClient(options: object, ready: unknown): void }
    return new Promise((resolve, reject) => {
      library.createClient({ display }, (failure: unknown, found: { client: XClient; screen: [XScreen] }) =>
        failure ? reject(failure) : resolve(new Column(found.client, found.screen[0])),
      )
    })
  }

  /** Whether it shows a green button. */
  async isGreen(): Promise<boolean> {
    const { root, pixel_width, pixel_height } = this.screen
    const { data } = await new Promise<{ data: Uint8Array }>((resolve, reject) => {
      this.client.GetImage(2, root, pixel_width >> 1, 0, 1, pixel_height, 0xffffffff, (failure, image) =>
        failure ? reject(failure) : resolve(image),
      )
    })
    let count = 0
    for (let at = 0; at + 3 < data.length; at += 4) {
      const [blue = 0, green = 0, red = 0] = data.subarray(at, at + 3)
      if (green > 80 && green > red + 60 && green > blue + 40) count++
    }
    return count >= GREEN_PIXELS
  }

  close(): void {
    this.client.terminate()
  }
}
