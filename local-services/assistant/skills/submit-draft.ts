/*
 * Submits an invoice draft, but only after approval. The answer finds the sale behind the document
 * and returns a callback; the submission happens inside that callback. As time can pass in
 * between, the state seen when asking is compared with the state at approval.
 */
import { submitSale } from '../../business/writes/index.ts'
import type { Skill } from '../skill.ts'
import { plain } from '../writing.ts'

/** Submits the draft of the reply before. In a workspace somebody else must agree; only after a draft it is asked. */
export const submitDraft: Skill = {
  slug: 'submit-draft',
  name: 'Submit a draft',
  blurb: 'Once somebody has agreed.',
  prompt: '',
  needs: ['sales', 'sell.update'],
  records: 'Sales Invoice',
  fits: text => /^\s*(please\s+)?(submit|finali[sz]e|post)\b/i.test(text),
  async answer({ account, book, documents, mode }) {
    if (account.service === 'pos') return { body: 'I can only draft invoices here. Please submit them yourself.' }
    const [document] = documents
    // The document refers to the sale by its key. With no document, nothing is found and the next
    // check answers.
    const sale = book.sales.find(one => one.key === document?.name)
    if (!document || !sale?.draft) return { body: 'That draft is no longer there, or it was submitted meanwhile.' }
    if (documents.length > 1) return { body: 'I submit one invoice at a time. Please open the others yourself.' }
    if (mode === 'read-only') return { body: 'This chat is Read Only, so I have changed nothing.' }
    const name = plain(sale.key)
    // Copied now, since the sale can change while the approval is pending.
    const { modified } = sale
    return {
      body: `${name} waits for approval. I submit it as soon as somebody has agreed.`,
      documents: [{ ...document, modified }],
      // The order matters: a refusal ends it first, then a sale that was removed or changed counts
      // as stale, and only an unchanged one is submitted.
      approval: agreed => {
        const result = { documents: [{ ...document, modified: sale.modified }] }
        if (!agreed) return { ...result, state: 'rejected', body: `The approval was declined. ${name} stays a draft.` }
        if (!book.sales.includes(sale) || sale.modified !== modified)
          return { ...result, state: 'stale', body: `${name} has changed since, so I have not submitted it.` }
        submitSale(book, sale)
        return {
          state: 'completed',
          body: `${name} is approved and submitted.`,
          documents: [{ ...document, modified: sale.modified }],
        }
      },
    }
  },
}
