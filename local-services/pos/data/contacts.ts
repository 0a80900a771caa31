/*
 * Serves customers and suppliers at the POS through one set of routes that is added once for each
 * kind, plus a route that archives suppliers. Each lookup goes through `readableContacts`, so
 * reading and changing share one rule about whose contacts a person sees. Changes check the
 * permission first, then read the whole body, and call `check` before anything is written, so that
 * one answer can name all faults. Errors thrown on the way become the service's answers in
 * `answer`.
 */
import type { Hono } from 'hono'
import { found, seesCompany } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { moneyText } from '../../business/money.ts'
import type { Contact, ContactKind } from '../../business/records.ts'
import { byClientId, deleteContact, saveContact, setArchived } from '../../business/writes/index.ts'
import { type Account, may, type PosEnv, posForbidden, posInvalid, posPage } from '../../contract.ts'
import { answer, Body, companyOf, have, idOf, type PosContext } from './common.ts'
import { performance } from './performance.ts'

/**
 * Throws when the account has neither right to view this kind. With `view_own` alone, a contact
 * counts as one's own if the account created a sale to it or a purchase from it.
 */
export const readableContacts = (book: Book, account: Account, kind: ContactKind): Contact[] => {
  const everything = may(account, `${kind}.view`)
  if (!everything && !may(account, `${kind}.view_own`)) throw posForbidden()
  const own = new Set<number>()
  if (!everything) {
    for (const one of book.sales) if (one.createdBy === account.id) own.add(one.customerId)
    for (const one of book.purchases) if (one.createdBy === account.id) own.add(one.supplierId)
  }
  // The company is checked even for those who may view everything. The ids gathered above can be
  // of both kinds, so the test of `kind` keeps suppliers out of a list of customers.
  return book.contacts.filter(one => one.kind === kind && seesCompany(account, one) && (everything || own.has(one.id)))
}

const readContact = async (context: PosContext, kind: ContactKind) => {
  const body = await Body.read(context)
  // Thrown at once rather than gathered, as the other members make no sense for the wrong kind.
  // Reading it also marks it as known for `check`.
  if (body.text('type', 20) !== kind) throw posInvalid({ type: [`The type must be ${kind}.`] })
  const name = body.text('name', 500, true)
  const businessName = body.text('business_name', 500)
  // Shares its faults with the body, so a bad city is reported as `address.city`. An absent
  // address reads as empty texts throughout.
  const address = body.member('address')
  // A business name wins: `Ann` with `Acme Ltd` gives a company shown as `Acme Ltd`, and without
  // it an individual shown as `Ann`. Each member is set on every call, so one left out of an
  // update arrives as an empty text and not as the stored value.
  const fields = {
    displayName: businessName || name,
    partyType: businessName === '' ? ('Individual' as const) : ('Company' as const),
    mobile: body.text('mobile', 500),
    email: body.text('email', 320),
    taxId: body.text('tax_number', 500),
    address: {
      line1: address.text('line_1', 500),
      line2: address.text('line_2', 500),
      city: address.text('city', 500),
      state: address.text('state', 500),
      country: address.text('country', 500),
      postalCode: address.text('postal_code', 500),
    },
  }
  // The body goes back unchecked so that a caller can read further members from it. The fields
  // must not be used before `check`, because faulty members stand in them as empty texts.
  return { body, fields }
}

export const contactRoutes = (app: Hono<PosEnv>, book: Book): void => {
  for (const kind of ['customer', 'supplier'] as const) {
    const base = `/${kind}s`
    const one = `${base}/:id{[0-9]+}`
    const readable = (context: PosContext) => readableContacts(book, context.get('account'), kind)
    // Searches only what the person may read, so a contact hidden from them gives the same answer
    // as one that does not exist.
    const contact = (context: PosContext): Contact =>
      have(
        readable(context).find(record => record.id === idOf(context)),
        kind,
      )
    const view = (context: PosContext, record: Contact) => {
      const { address } = record
      // Customers have no archive route, so both actions are false for them. For a supplier one of
      // the two is true at most, depending on its present state.
      const maintained = kind === 'supplier' && may(context.get('account'), 'supplier.update')
      return {
        id: String(record.id),
        type: kind,
        reference: record.key,
        name: record.displayName,
        business_name: record.partyType === 'Company' ? record.displayName : null,
        email: record.email || null,
        mobile: record.mobile || null,
        tax_number: record.taxId || null,
        address: {
          line_1: address.line1 || null,
          line_2: address.line2 || null,
          city: address.city || null,
          state: address.state || null,
          country: address.country || null,
          postal_code: address.postalCode || null,
        },
        opening_balance: moneyText(record.openingBalance, context.get('business').currency),
        status: record.archived ? 'inactive' : 'active',
        revision: record.revision,
        actions: { canArchive: maintained && !record.archived, canRestore: maintained && record.archived },
      }
    }

    app.get(
      base,
      answer(context => {
        const { q = '', archived } = context.req.query()
        // Suppliers are split: `archived=1` gives only archived ones and any other value only
        // active ones. Customers come in both states whatever is asked.
        const rows = readable(context).filter(
          record =>
            (kind === 'customer' || record.archived === (archived === '1')) &&
            found(q, record.displayName, record.email, record.mobile, record.key),
        )
        // The rows are filtered before they are paged, and only the items of the page are turned
        // into views.
        const page = posPage(rows, context.req.query(), context.get('business').currency)
        return { ...page, items: page.items.map(record => view(context, record)) }
      }),
    )
    app.get(
      one,
      answer(context => ({
        record: view(context, contact(context)),
        currency: context.get('business').currency,
      })),
    )
    app.get(
      `${one}/performance`,
      answer(context => performance(book, context, { type: kind, id: contact(context).id })),
    )
    app.post(
      base,
      answer(async context => {
        if (!may(context.get('account'), `${kind}.create`)) throw posForbidden()
        const { body, fields } = await readContact(context, kind)
        // Has to be read before `check`, which would otherwise report `client_id` as not known.
        const clientId = body.clientId()
        body.check()
        // A repeated request finds the contact that the first one made and answers with it, so a
        // retry makes no second one. The fields sent with the repeat are then ignored.
        const known = byClientId(book.contacts, clientId)
        const { id } = companyOf(book, context)
        return { record: view(context, known ?? saveContact(book, kind, fields, id, undefined, clientId)) }
      }, 201),
    )
    app.put(
      one,
      answer(async context => {
        if (!may(context.get('account'), `${kind}.update`)) throw posForbidden()
        // Needs the right to view besides the right to update. The contact keeps its own company,
        // whichever business is current.
        const stored = contact(context)
        const { body, fields } = await readContact(context, kind)
        body.check()
        return { record: view(context, saveContact(book, kind, fields, stored.companyId, stored)) }
      }),
    )
    app.delete(
      one,
      answer(context => {
        if (!may(context.get('account'), `${kind}.delete`)) throw posForbidden()
        const stored = contact(context)
        deleteContact(book, stored)
        return { id: String(stored.id), deleted: true }
      }),
    )
  }

  app.put(
    '/suppliers/:id{[0-9]+}/archive',
    answer(async context => {
      if (!may(context.get('account'), 'supplier.update')) throw posForbidden()
      const stored = have(
        readableContacts(book, context.get('account'), 'supplier').find(one => one.id === idOf(context)),
        'supplier',
      )
      const body = await Body.read(context)
      const archived = body.flag('archived')
      // A client that read revision 4 gets a conflict once the record is at 5. A missing revision
      // is only noted here and refused by `check`.
      body.fence('base_revision', stored.revision)
      body.check()
      setArchived(book, stored, archived)
      // Read after the change, from the same object, so the answer relies on `setArchived`
      // altering the record in place.
      const status = stored.archived ? 'inactive' : 'active'
      return { record: { id: String(stored.id), status, revision: stored.revision } }
    }),
  )
}
