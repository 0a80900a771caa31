/*
 * Puts a contact's picture, or its initial where there is none, before its display name, with the
 * caller's content as the line below.
 */
import type { ReactNode } from 'react'
import type { ContactSummary } from '../../../shared/records.ts'
import { Picture } from '../../kit/index.ts'
import { NameCell } from '../../record-frame/index.ts'
import { avatarUrl, displayName, initialFrom, useAppStore } from '../../shell/index.ts'

/** A contact after its picture or initial, with one muted line. */
export const ContactName = ({
  contact: { name, image },
  children,
}: {
  contact: ContactSummary
  children: ReactNode
}) => {
  // Undefined without a session; `avatarUrl` is given it as it is.
  const siteUrl = useAppStore(state => state.session?.siteUrl)
  const picture = avatarUrl(image, siteUrl)
  return (
    <NameCell
      mark={<Picture address={picture}>{initialFrom(name)}</Picture>}
      round={picture !== ''}
      title={displayName(name)}
    >
      {children}
    </NameCell>
  )
}
