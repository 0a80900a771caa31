/*
 * Keeps mail in memory, one list for each channel. The first call for a channel fills its list
 * from the business's records; later calls get the same array, so what is added to it stays.
 */
import type { World } from '../world.ts'
import { type Mail, type Mailbox, mailboxesOf } from './mail.ts'
import { firstMail } from './mail-beginning.ts'
import { channelOf, type Owner } from './records.ts'

export class MailStore {
  private readonly kept = new Map<string, Mail[]>()

  constructor(private readonly world: World) {}

  mailboxes(owner: Owner): Mailbox[] {
    return mailboxesOf(owner, this.world.account(owner.person, owner.service))
  }

  /** The newest first. */
  of(owner: Owner): Mail[] {
    const key = channelOf(owner)
    const mail = this.kept.get(key) ?? firstMail(this.world, owner, this.mailboxes(owner))
    this.kept.set(key, mail)
    return mail
  }

  add(owner: Owner, mail: Mail): void {
    // Through `of`, so that the first mail is there before this one.
    this.of(owner).unshift(mail)
  }
}
