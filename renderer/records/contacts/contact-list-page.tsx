/*
 * Shows customers, suppliers or archived suppliers as one searchable table, with an options sheet
 * for a single contact. The route's `kind` and `archived` choose the list, and the search text
 * narrows it through a debounced query. Opening the options of a row stores that contact in
 * `opened`, which mounts the sheet beside the table. Table and sheet share one `changes` object:
 * the table locks while a change runs, and the sheet starts changes and shows how they fail.
 */
import { useQuery } from '@tanstack/react-query'
import { Archive, EllipsisVertical, Plus } from 'lucide-react'
import { useState } from 'react'
import { noRights } from '../../../shared/area-access.ts'
import type { ContactKind } from '../../../shared/contact-access.ts'
import type { ContactSummary } from '../../../shared/records.ts'
import { settings } from '../../../shared/settings.ts'
import {
  Button,
  formatMoney,
  IconButton,
  LinkButton,
  Money,
  Notice,
  resolveCurrency,
  Tabs,
  ViewSwitch,
} from '../../kit/index.ts'
import { ListSearch, RecordListFrame, type RecordTable, useRecordChanges } from '../../record-frame/index.ts'
import {
  displayName,
  navigate,
  pathSegment,
  releaseContactAccess,
  useAppStore,
  useDebouncedValue,
} from '../../shell/index.ts'
import { backRoute, mayCreateKind } from './contact-form.ts'
import styles from './contact-list-page.module.css'
import { ContactName } from './contact-name.tsx'
import { ContactOptions, type ContactRouteRights } from './contact-options.tsx'
import { contactOptionsQuery, isArchived, useContacts } from './contact-queries.ts'

/**
 * Rights that the route leaves out count as refused, because the page defaults them to false.
 */
export interface ContactListProps extends Partial<ContactRouteRights> {
  kind: ContactKind
  /** Suppliers only: those that are archived. */
  archived?: boolean
  /**
   * Permits the question only: the New button also needs the contact options to allow this kind.
   */
  canCreate?: boolean
}

/** Some characters that an address may have mean something else in a link. */
const mailLink = (email: string) => `mailto:${email.replace(/[%?#&]/g, encodeURIComponent)}`

/** Customers or suppliers. The page stays when one list gives way to another, and with it what was typed. */
export const ContactListPage = ({
  kind,
  archived = false,
  canCreate = false,
  canEdit = false,
  canAddToInvoice = false,
  canDelete = false,
  canArchive = false,
}: ContactListProps) => {
  const session = useAppStore(state => state.session)
  // Without a session the page falls back to no rights. The tabs between customers and suppliers
  // need both.
  const access = releaseContactAccess(session ?? noRights)
  const [search, setSearch] = useState('')
  // Trimming comes before the delay, so a space typed at either end leaves the query as it was,
  // though the field still shows it.
  const contacts = useContacts(kind, useDebouncedValue(search.trim()), archived)
  // Whoever may not create has no use for this answer, so it isn't requested then.
  const options = useQuery({ ...contactOptionsQuery, enabled: canCreate })

  // Three values are possible: 'customer', 'supplier' and 'archive'. The two supplier lists need
  // different ones, as `kind` is the same for both.
  const view = archived ? 'archive' : kind
  const [opened, setOpened] = useState<{ view: string; contact: ContactSummary } | null>(null)
  // The page isn't mounted anew when the list changes, so a sheet opened over the former list is
  // dropped here. Setting state while rendering makes React render again before anything of it is
  // shown; the condition ends the loop, since `opened` is null the next time.
  if (opened && opened.view !== view) setOpened(null)
  const close = () => setOpened(null)
  const changes = useRecordChanges(close)

  const many = `${kind}s`
  // Suppliers are checked once more against the list wanted. The comparison is strict: where the
  // server tells neither flag, `undefined` matches neither list.
  const rows = kind === 'customer' ? contacts.rows : contacts.rows.filter(one => isArchived(one) === archived)
  const currency = resolveCurrency(contacts.answer?.currency, session?.currency)
  const table: RecordTable<ContactSummary> = {
    columns: [
      {
        title: 'Name',
        width: 'minmax(240px, 1.8fr)',
        cell: one => (
          <ContactName contact={one}>
            {one.email ? <ContactLink href={mailLink(one.email)}>{one.email}</ContactLink> : '—'}
          </ContactName>
        ),
      },
      {
        // The POS tells no other.
        title: session?.backend === 'vyn' ? 'Opening balance' : 'Balance',
        width: 'minmax(110px, 0.8fr)',
        numeric: true,
        // An empty currency on the row falls back as well as a missing one.
        cell: one => <Money>{formatMoney(one.balance, one.currency || currency)}</Money>,
      },
      {
        title: <span className={styles.apart}>Phone</span>,
        width: 'minmax(156px, 1fr)',
        // Spaces are for reading and leave the link: '+1 555 0100' is dialled as 'tel:+15550100'.
        cell: ({ phone }) => (
          <span className={styles.apart}>
            {phone ? <ContactLink href={`tel:${phone.replace(/\s/g, '')}`}>{phone}</ContactLink> : '—'}
          </span>
        ),
      },
      { title: 'Address', width: 'minmax(160px, 1.6fr)', cell: ({ address }) => address || '—' },
      { title: 'Tin', width: 'minmax(130px, 0.8fr)', cell: ({ taxId }) => taxId || '—' },
      {
        title: '',
        width: '32px',
        cell: one => (
          <IconButton
            label={`Options for ${displayName(one.name)}`}
            icon={EllipsisVertical}
            disabled={changes.running !== null}
            onClick={() => {
              // Comes before opening, since the sheet shows whatever failure `changes` still
              // holds, even one of another contact.
              changes.forget()
              setOpened({ view, contact: one })
            }}
          />
        ),
      },
    ],
    minWidth: 940,
    open: {
      path: ({ id }) => `/contacts/${kind}/${pathSegment(id)}`,
      label: ({ name }) => `View ${kind} ${displayName(name)}`,
    },
    controls: true,
    locked: changes.running !== null,
    // A contact without the flag counts as enabled.
    quiet: ({ disabled }) => disabled === true,
  }

  // While the options are pending, the New button already has its place but is withheld; it goes
  // if the answer refuses this kind. The sheet is keyed by contact id, so that a deletion asked
  // about for one contact can't carry over to another. Until an answer gives a total, the closing
  // text counts the rows at hand.
  return (
    <>
      <RecordListFrame
        title={archived ? 'Archived suppliers' : `All ${many}`}
        isPage
        description={
          <LinkButton href={settings.helpCenter} className={styles.help}>
            Contacts List
          </LinkButton>
        }
        actions={
          <>
            {kind === 'supplier' && (
              <ViewSwitch
                label="Supplier view"
                views={[
                  { value: '/contacts/suppliers', label: 'Active' },
                  { value: '/contacts/suppliers/archive', label: 'Archive' },
                ]}
                value={archived ? '/contacts/suppliers/archive' : '/contacts/suppliers'}
                onChange={navigate}
              />
            )}
            <ListSearch label="Search contacts" placeholder="Search Contacts" value={search} onChange={setSearch} />
            {canCreate && (options.isPending || mayCreateKind(options.data, kind)) && (
              <Button
                variant="primary"
                icon={Plus}
                withheld={options.isPending}
                onClick={() => navigate(`/contacts/${kind}/new`)}
              >
                New {kind}
              </Button>
            )}
          </>
        }
        toolbar={
          access.customers &&
          access.suppliers && (
            <Tabs
              label="Contact type"
              value={kind}
              tabs={[
                { value: 'customer', label: 'Customers' },
                { value: 'supplier', label: 'Suppliers' },
              ]}
              onChange={chosen => navigate(backRoute(chosen))}
            />
          )
        }
        notice={
          archived && (
            <Notice tone="neutral" icon={Archive}>
              Archived suppliers are hidden from new purchases. Existing invoices and balances remain available.
            </Notice>
          )
        }
        table={table}
        records={{ ...contacts, rows }}
        texts={{
          loading: `Loading ${many}…`,
          emptyTitle: 'Nothing to see here',
          emptyText: 'But excitement begins with you...',
          loadingMore: `Loading more ${many}…`,
          allLoaded: `All ${contacts.answer?.total ?? rows.length} ${many} loaded`,
        }}
      />
      {opened && (
        <ContactOptions
          key={opened.contact.id}
          kind={kind}
          contact={opened.contact}
          rights={{ canEdit, canAddToInvoice, canDelete, canArchive }}
          changes={changes}
          onClose={close}
        />
      )}
    </>
  )
}

/** The system's own programs open it. */
const ContactLink = ({ href, children }: { href: string; children: string }) => (
  <a href={href} className={styles.link}>
    {children}
  </a>
)
