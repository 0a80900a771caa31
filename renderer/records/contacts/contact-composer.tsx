/*
 * Loads the options and, when editing, the stored contact, fills the form once from them, and
 * keeps typed text apart from later answers. Rights are worked out anew on each render and decide
 * which fields accept a change, whether saving is possible and what is drawn. A save reads the
 * stored contact again, recomputes the rights from that answer, builds the payload and only then
 * posts, after which dependent queries are refreshed and the route moves to the contact. `changed`
 * links these steps: it blocks empty edits, limits the payload and marks the page as unsaved.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { Check, LockKeyhole } from 'lucide-react'
import { useState } from 'react'
import type { ContactKind } from '../../../shared/contact-access.ts'
import {
  Button,
  ComposerColumns,
  ComposerNotices,
  ComposerToolbar,
  ErrorState,
  PageLoader,
  ReadNotice,
  StateView,
  useKeptAnswer,
  useReading,
  useUnsaved,
} from '../../kit/index.ts'
import {
  readAgain,
  refreshAfterSave,
  SaveFailure,
  useNewerVersion,
  useReadSinceOpened,
} from '../../record-frame/index.ts'
import { navigate, pathSegment, SaveButton, useSaveShortcut, useSaving } from '../../shell/index.ts'
import { AddressCard, CommunicationCard, IdentityCard } from './contact-cards.tsx'
import {
  type BusinessContactForm,
  backRoute,
  type ContactField,
  contactRights,
  emptyForm,
  isAddressValid,
  savePayload,
} from './contact-form.ts'
import { ContactPreview } from './contact-preview.tsx'
import { contactFormQuery, contactOptionsQuery, saveContact } from './contact-queries.ts'

/** Writes a new customer or supplier, or changes the one that `contactId` names. */
export const ContactComposer = ({
  initialKind: kind,
  contactId,
  canCreate = false,
  canEdit = false,
}: {
  initialKind: ContactKind
  contactId?: string
  /**
   * Both rights default to none, and then neither query runs.
   */
  canCreate?: boolean
  canEdit?: boolean
}) => {
  const isNew = contactId === undefined
  const allowed = isNew ? canCreate : canEdit
  const readingOptions = useQuery({ ...contactOptionsQuery, enabled: allowed })
  const readingContact = useQuery({ ...contactFormQuery(kind, contactId ?? ''), enabled: allowed && !isNew })
  const { since } = useReadSinceOpened(readingContact)
  const options = useKeptAnswer(readingOptions.data, readingOptions.isError)
  const stored = useKeptAnswer(readingContact.data, readingContact.isError)

  const [form, setForm] = useState(() => emptyForm(kind))
  // Fields the user has touched. One that is typed back to its old value stays in the set and is
  // still sent.
  const [changed, setChanged] = useState<ReadonlySet<ContactField>>(new Set())
  // Filled once; later answers change what may be written, never what was typed.
  const [seeded, setSeeded] = useState(false)
  const { newer, isUnread, begin, saveOwn } = useNewerVersion<BusinessContactForm>('contact')
  // What the cache kept from before a change is no beginning.
  const isFresh = since || !readingContact.isStale
  // A new contact waits for the options because its country comes from them; an existing one waits
  // for an answer that is fresh or was read since opening.
  const beginning = isNew ? options && emptyForm(kind, options.defaultCountry ?? '') : isFresh && stored
  // State is set during render here, so `seeded` is what keeps this from repeating without end.
  if (!seeded && beginning) {
    setSeeded(true)
    setForm(beginning)
    if (!isNew) begin(stored)
  }

  const rights = contactRights({ kind, contactId, options, stored })
  const change = (field: ContactField, value: string) => {
    if (!rights.may(field)) return
    setForm(now => ({ ...now, [field]: value }))
    setChanged(now => new Set(now).add(field))
  }
  const addressValid = isAddressValid(form, changed, rights)

  const client = useQueryClient()
  const saving = useSaving(form.displayName || form.name, 'This contact could not be saved')
  // The reason why saving is impossible, or an empty string. An edit needs a touched field that
  // may still be written: if only the tax number was changed and that right is gone, there is
  // nothing to save.
  const blocked = () => {
    if (isNew && (form.displayName ?? '').trim() === '') return 'Enter a name to continue.'
    if (!addressValid) return 'Street address, city, and country are required when a billing address is entered.'
    return isNew || [...changed].some(rights.may) ? '' : 'Change something before saving.'
  }
  const canSave = rights.party && blocked() === '' && !saving.running
  const save = () => {
    // The keyboard shortcut calls this too and passes no disabled button, so the check has to be
    // here.
    if (!canSave || isUnread()) return
    saving.save(async mayGoOn => {
      const newest = isNew ? undefined : await readAgain(readingContact)
      mayGoOn()
      // Judged by the answer just read, not by `rights` from the last render. A field that lost
      // its permission meanwhile is left out of the payload.
      const now = contactRights({
        kind,
        contactId,
        // An answer may have come that isn't drawn yet.
        options: client.getQueryData(contactOptionsQuery.queryKey) ?? options,
        stored: newest,
      })
      if (!now.party) throw new Error('Your account cannot save this contact.')
      const payload = savePayload(form, !isNew, now.may, changed)
      // Who chooses none gets the workspace's own.
      const { group, territory } = payload
      // Only this copy for `saveOwn` is altered. With no group chosen, the payload still posts
      // `''` while `group` is undefined here.
      const changes = {
        ...payload,
        ...(group === '' && { group: undefined }),
        ...(territory === '' && { territory: undefined }),
      }
      // The post is handed over as a callback, so it doesn't go out when `saveOwn` finds somebody
      // else's change that still needs an answer.
      const { id } = await saveOwn(changes, newest, () => saveContact(payload, contactId))
      refreshAfterSave(client, { domain: 'contacts', contactKind: kind, id })
      return `/contacts/${kind}/${pathSegment(id)}`
    })
  }
  useSaveShortcut(save)
  useUnsaved(() => changed.size > 0)

  const choices = useReading(readingOptions)
  const contact = useReading(readingContact)
  const noAccess = <ContactAccessState kind={kind} isEditing={!isNew} />
  // Must stay below the hooks: returning earlier would change their number between renders.
  if (!allowed) return noAccess
  // Failed options stop both modes. A mere problem with the contact fills the page only before the
  // form is seeded; afterwards it becomes a notice above the typed text.
  const failed = choices.error ? choices : !isNew && (contact.error || (!seeded && contact.problem)) ? contact : null
  if (failed && !readingContact.isFetching) {
    return <ErrorState message={failed.error?.message ?? failed.problem?.message ?? ''} retry={failed.retry} />
  }
  if (!options || !seeded) return <PageLoader />
  // Asked only once the answers are there, since missing ones would look like a refusal.
  if (!rights.party) return noAccess

  const label = isNew ? 'Save contact' : 'Update contact'
  const cards = { form, isNew, options, rights, onChange: change }
  return (
    <>
      <ComposerToolbar
        caption={kind === 'customer' ? 'Customer' : 'Supplier'}
        title={isNew ? `New ${kind}` : `Edit ${form.displayName || contactId}`}
        backLabel="Back to contacts"
        blocked={saving.running ? '' : blocked()}
        onBack={() => navigate(backRoute(kind))}
      >
        <SaveButton label={label} icon={Check} saving={saving.running} canSave={canSave} onSave={save} />
      </ComposerToolbar>
      <ComposerNotices>
        <SaveFailure
          saving={saving}
          newer={newer}
          open={version => {
            // The three belong together: the other version's text, no touched fields left over
            // from the old one, and a new base for the next save.
            setForm(version)
            setChanged(new Set())
            begin(version)
          }}
        />
        <ReadNotice problem={contact.problem ?? choices.problem} />
      </ComposerNotices>
      <ComposerColumns busy={saving.running} side={<ContactPreview form={form} />}>
        <IdentityCard {...cards} />
        <CommunicationCard {...cards} />
        <AddressCard {...cards} isIncomplete={!addressValid} />
      </ComposerColumns>
    </>
  )
}

/** For those who may see contacts but not write this one. */
export const ContactAccessState = ({ kind, isEditing }: { kind: ContactKind; isEditing: boolean }) => (
  <StateView
    icon={LockKeyhole}
    title={isEditing ? `Editing this ${kind} is unavailable` : `Creating ${kind}s is unavailable`}
    action={<Button onClick={() => navigate(backRoute(kind))}>Back to {kind}s</Button>}
  >
    Your permissions allow you to view this workspace, but not to perform this action.
  </StateView>
)
