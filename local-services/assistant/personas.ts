/**
 * Offers the personas and fits an answer to one: "brief" keeps the first paragraph that does not
 * begin with ** or #, or the whole body if there is none.
 */
export const personas = [
  { slug: 'general', name: 'General assistant', blurb: 'Answers with the figures behind them.' },
  { slug: 'brief', name: 'Short answers', blurb: 'One paragraph, no tables.' },
] as const

/** An answer as the persona gives it. */
export const inPersona = (persona: string, body: string): string =>
  persona === 'brief' ? (body.split('\n\n').find(part => !/^(\*\*|#)/.test(part)) ?? body) : body
