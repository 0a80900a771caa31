import type { ScreenRequest, ScreenResponse, Screens, Stop } from '../../index.ts'

// The browser has no way to serve a scheme of our own, but it can be given the answers of any web address. So the
// screens live at a secure address that nobody else can serve, and only this folder knows.

const DOMAIN = '.orvanta'

type Respond = (request: ScreenRequest) => Promise<ScreenResponse>
type Rewrite = (url: string, headers: Record<string, string>) => Record<string, string>

export class InterceptedScreens implements Screens {
  private scheme = ''
  private respond: Respond | null = null
  private rewrites: Rewrite[] = []

  registerScheme(scheme: string): void {
    if (this.scheme !== '' && this.scheme !== scheme) throw new Error('The screens have a scheme already')
    this.scheme = scheme
  }

  serve(scheme: string, respond: Respond): Stop {
    if (scheme !== this.scheme) throw new Error(`The scheme ${scheme} is not registered`)
    this.respond = respond
    return () => {
      if (this.respond === respond) this.respond = null
    }
  }

  rewriteHeaders(rewrite: Rewrite): Stop {
    this.rewrites.push(rewrite)
    return () => {
      this.rewrites = this.rewrites.filter(other => other !== rewrite)
    }
  }

  /** The address at which the browser finds it. */
  toBrowser(url: string): string {
    const own = new RegExp(`^${this.scheme}://([^/?#]+)`, 'i')
    return this.scheme === '' ? url : url.replace(own, (_, host: string) => `https://${host.toLowerCase()}${DOMAIN}`)
  }

  /** The address as everyone else knows it. */
  fromBrowser(url: string): string {
    const [, host, rest] = /^https:\/\/([^/?#]+)\.orvanta(?=[/?#]|$)(.*)$/s.exec(url) ?? []
    return host === undefined || this.scheme === '' ? url : `${this.scheme}://${host}${rest}`
  }

  isOwn(browserUrl: string): boolean {
    return this.fromBrowser(browserUrl) !== browserUrl
  }

  async answer(browserUrl: string): Promise<ScreenResponse> {
    const url = this.fromBrowser(browserUrl)
    if (!this.respond) throw new Error('Nobody serves the screens')
    const response = await this.respond({ url })
    return { ...response, headers: this.rewritten(browserUrl, response.headers) }
  }

  rewritten(browserUrl: string, headers: Record<string, string>): Record<string, string> {
    const url = this.fromBrowser(browserUrl)
    return this.rewrites.reduce((all, rewrite) => rewrite(url, all), headers)
  }
}
