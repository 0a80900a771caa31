import { Refusal, saveSale } from '../../business/writes.ts'
import { corrected, draftReply, inputOf } from '../invoice-drafts.ts'
import type { Reply, Skill } from '../skill.ts'
import { plain } from '../writing.ts'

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
    const sale = book.sales.find(one => one.key === documents.at(-1)?.name)
    const company = task.companies.find(one => one.id === sale?.companyId)
    if (!sale?.draft || !company) return { body: 'That draft is no longer there, or it was submitted meanwhile.' }
    const before = inputOf(sale)
    const wanted = corrected(task, before, text)
    if (!wanted)
      return {
        body: `I’m not sure what to change on ${plain(sale.key)}. You could say “5 milk pans”, “10% discount” or “payable in 30 days”.`,
        documents: [...documents],
      }
    if (task.mode === 'read-only') return { body: 'This chat is Read Only, so I have changed nothing.' }
    try {
      await task.step('document', `Change ${sale.key}`, () => saveSale(book, account, wanted, sale))
      return draftReply(task, company, sale, before)
    } catch (failure) {
      if (failure instanceof Refusal) return { body: `I couldn’t change the draft. ${failure.message}` }
      throw failure
    }
  },
}
