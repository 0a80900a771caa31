import type { Notifications, Stop } from '../../platform/index.ts'
import type { ApprovalRequest } from './records/records.ts'
import { requesterOf } from './words/summary.ts'

/** How an opened notification says that it was this one. */
export const APPROVAL_NOTICE = 'orvanta-native-approvals'

/** The one notification of waiting requests that may stand on the screen. */
export class PendingNotice {
  private close: Stop = () => undefined

  constructor(
    private readonly notifications: Notifications,
    private readonly opened: () => void,
  ) {}

  show(request: ApprovalRequest, additional: number): void {
    this.dismiss()
    const { doctype, name } = request.summary
    const more = additional > 0 ? ` ${additional} more pending requests.` : ''
    let remove: Stop | null = null
    let dismissed = false
    this.close = () => {
      dismissed = true
      remove?.()
    }
    this.notifications
      .show(
        {
          title: 'Pending native approval',
          body: `${doctype} ${name} from ${requesterOf(request)}.${more}`,
          launch: APPROVAL_NOTICE,
        },
        { clicked: this.opened },
      )
      .then(
        shown => {
          if (dismissed) shown()
          else remove = shown
        },
        () => {
          // Where there are no notifications, the inbox alone tells.
        },
      )
  }

  dismiss(): void {
    this.close()
    this.close = () => undefined
  }
}
