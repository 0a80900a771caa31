/*
 * Applies a correction in plain words to the sales drafts of the reply before. It finds those that
 * are still drafts, works out the wanted version of each, saves them in one step and answers with
 * the changed documents. Nothing is saved unless the words make sense for every draft.
 */
import { Refusal, saveSale } from '../../business/writes/index.ts'
import { corrected, draftReply, inputOf } from '../invoice-drafts.ts'
import type { Reply, Skill } from '../skill.ts'
import { listed, plain } from '../writing.ts'

/** Takes up what the owner says to a draft that the reply before has prepared; only then it is asked. */
export const changeDraft: Skill = {
  slug: 'change-draft',
  name: 'Change a draft',
  blurb: 'Other quantities, a discount, more time to pay.',
  prompt: '',
  needs: ['sell.update', 'direct_sell.access', 'sales'],
  records: 'Sales Invoice',
  fits: text => /\d|\b(change|discount|without|remove|leave out|drop|instead|add)\b/i.test(text),
  async answer(task): Promise<Reply> {
    const { book, account, documents, text } = task
    // Documents that are gone or no longer drafts drop out here without a word.
    const drafts = documents.flatMap(({ name }) => book.sales.find(one => one.key === name && one.draft) ?? [])
    const [sale] = drafts
    // The company of the first draft serves for all replies.
    const company = task.companies.find(one => one.id === sale?.companyId)
    if (!sale || !company) return { body: 'That draft is no longer there, or it was submitted meanwhile.' }
    const names = listed(drafts.map(one => plain(one.key)))
    const changes = drafts.map(one => {
      // Taken before the save, because `draftReply` needs the earlier state beside the changed
      // sale.
      const before = inputOf(one)
      return { sale: one, before, wanted: corrected(task, before, text) }
    })
    if (changes.some(({ wanted }) => !wanted))
      return {
        body: `I’m not sure what to change on ${names}. You could say “5 milk pans”, “10% discount” or “payable in 30 days”.`,
        documents: [...documents],
      }
    if (task.mode === 'read-only') return { body: 'This chat is Read Only, so I have changed nothing.' }
    // A `Refusal` becomes an answer to the owner; any other failure goes on to the caller.
    try {
      await task.step('document', `Change ${names}`.slice(0, 200), () => {
        for (const { sale, wanted } of changes) if (wanted) saveSale(book, account, wanted, sale)
      })
    } catch (failure) {
      if (failure instanceof Refusal) return { body: `I couldn’t change the draft. ${failure.message}` }
      throw failure
    }
    const replies = changes.map(({ sale, before }) => draftReply(task, company, sale, before))
    const [only] = replies
    if (only && replies.length === 1) return only
    return {
      body: `I changed ${names}. Check them before you submit them.`,
      documents: replies.flatMap(reply => reply.documents ?? []),
      // Calls the undo of each single reply, where there is one.
      undo() {
        for (const { undo } of replies) undo?.()
      },
    }
  },
}
