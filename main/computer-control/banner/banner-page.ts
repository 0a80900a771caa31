/*
 * Builds the HTML of the strip that is shown while programs are controlled: a notice with a stop
 * link, or a question with its possible answers. The pages hold no script; a press is a navigation
 * to one of the link forms below, which the banner window catches and parses. Texts are escaped by
 * the two page builders before `page` puts them into the frame.
 */
import { bannerText, type ConsentRequest, consentCopy } from '../../../shared/computer-control/index.ts'
import { PRESSABLE_AFTER_MS } from '../../../shared/reading-time.ts'
import { escapeXml } from '../../core/index.ts'

export const BANNER_STOP_URL = 'orvanta-computer-control:stop'
/**
 * What follows is the encoded id, a slash and the decision, as in consent/a%2Fb/deny.
 */
export const BANNER_CONSENT_URL_PREFIX = 'orvanta-computer-control:consent/'

/**
 * Puts `content` in as it is, so callers have to escape what they pass. The policy allows inline
 * styles and no other resource or script, which is why the waiting time of the answers is shown by
 * a CSS animation.
 */
const page = (content: string): string => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>Vyn AI is controlling this computer</title>
<style>
  * { box-sizing: border-box }
  body {
    margin: 0; height: 100vh; overflow: hidden; display: flex; align-items: center; justify-content: center; gap: 14px;
    padding: 0 16px; color: #fff; background: linear-gradient(90deg, #1f5f1a 30%, #3da91f);
    font: 500 13px/17px "IBM Plex Sans", system-ui, sans-serif; user-select: none; cursor: default;
  }
  a {
    height: 30px; padding: 0 14px; display: inline-flex; align-items: center; border-radius: 6px; white-space: nowrap;
    border: 1px solid rgb(255 255 255 / .55); font-weight: 600; text-decoration: none; color: #1f5f1a; background: #fff;
  }
  a:hover { filter: brightness(.94) }
  .stop { color: #fff; background: #a41d33 }
  .dot {
    flex: none; width: 8px; height: 8px; border-radius: 50%; background: #fff;
    box-shadow: 0 0 0 4px rgb(255 255 255 / .35); animation: pulse 1.6s 4;
  }
  .text { min-width: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
  .question {
    display: flex; flex-direction: column; align-items: center; gap: 10px; max-width: 720px; height: 100%; padding: 12px 0;
  }
  .question.turned { flex-direction: column-reverse }
  /* However long the text is, the answers keep their place: it is scrolled. */
  .question p {
    flex: 0 1 auto; min-height: 0; margin: auto 0; overflow: auto; text-align: center; overflow-wrap: anywhere;
    font-weight: 400;
  }
  .question div { flex: none; display: flex; gap: 14px }
  .allow { animation: unread ${PRESSABLE_AFTER_MS}ms }
  @keyframes unread { from, 99% { opacity: .45; pointer-events: none } }
  @keyframes pulse {
    from { box-shadow: 0 0 0 4px rgb(255 255 255 / .45) }
    to { box-shadow: 0 0 0 8px rgb(255 255 255 / 0) }
  }
  @media (prefers-reduced-motion: reduce) {
    .dot { animation: none }
  }
</style>
</head>
<body>${content}</body>
</html>`

/**
 * The program's name comes from outside, so the finished sentence is escaped as a whole.
 */
export const bannerPage = (app: string | null): string =>
  page(
    `<span class="dot" aria-hidden="true"></span><span class="text">${escapeXml(bannerText(app))}</span>` +
      `<a class="stop" href="${BANNER_STOP_URL}">Stop (Esc)</a>`,
  )

/** What was asked for, with the program's name in bold. */
const question = (request: ConsentRequest): string => {
  const body = escapeXml(consentCopy(request).body)
  // Escaped like the body, or a name with an ampersand would not be found in it. Without a name
  // there is nothing to set in bold, and replacing an empty text would put empty tags in front.
  const name = escapeXml(request.app ?? '')
  // Given as a function, since a name may hold signs that a replacement would read.
  return name === '' ? body : body.replace(name, () => `<b>${name}</b>`)
}

/**
 * What allows something can be pressed only after it could be read; each click begins that time anew. `turned`: with the
 * answers above the question instead of below.
 */
export const consentPage = (request: ConsentRequest, turned = false): string => {
  // Encoding turns a slash in the id into %2F, so the first plain slash marks its end. The class
  // `allow` brings the delay before a press counts, and a link has it unless told otherwise.
  const link = (decision: string, words: string, kind = 'allow') =>
    `<a class="${kind}" href="${BANNER_CONSENT_URL_PREFIX}${encodeURIComponent(request.id)}/${decision}">${words}</a>`
  const links = [
    request.grantable ? link('allow_chat', 'Allow for this chat') : '',
    link('allow_once', 'Allow once'),
    link('deny', 'Don&#39;t allow', 'stop'),
  ]
  const look = turned ? 'question turned' : 'question'
  return page(`<div class="${look}"><p><b>Vyn AI</b> · ${question(request)}</p><div>${links.join('')}</div></div>`)
}
