import type { ConsentRequest } from './records.ts'

/** The question and the sentence below it, in the chat page as in the banner. */
export const consentCopy = ({ kind, app, detail }: ConsentRequest): { title: string; body: string } => {
  const name = app ?? 'this app'
  switch (kind) {
    case 'observe':
      return {
        title: `Let Vyn read what is on screen in ${name}?`,
        body: `Vyn wants to read what is on screen in ${name} for this request.`,
      }
    case 'act':
      return {
        title: `Let Vyn work in ${name}?`,
        body: `Vyn wants to work in ${name} for this request. You will see every step and can stop at any time with Esc.`,
      }
    case 'open_url':
      return { title: 'Let Vyn open a web page?', body: `Vyn wants to open ${detail ?? 'a web page'} in your browser.` }
    case 'screenshot':
      return app === null
        ? {
            title: 'Let Vyn take a picture of your screen?',
            body: 'Vyn wants a screenshot of your screen for this request. It is sent only to Vyn.',
          }
        : {
            title: `Let Vyn take a picture of ${app}?`,
            body: `Vyn wants a screenshot of the ${app} window for this request. It is sent only to Vyn.`,
          }
    case 'command':
      return {
        title: 'Let Vyn run a command?',
        body: `Vyn wants to run ${detail ?? 'a registered command'} on this computer.`,
      }
    case 'file':
      return {
        title: 'Let Vyn hand over a file?',
        body: detail ?? 'Vyn wants to move a file between this chat and the Orvanta hand-off folder.',
      }
  }
}

export const bannerText = (app: string | null): string =>
  `Vyn AI is controlling this computer.${app === null ? '' : ` It is working in ${app}.`}`
