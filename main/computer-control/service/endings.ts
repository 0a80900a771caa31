import { COMPUTER_CONTROL_MAX_SUMMARY, ComputerControlFailure } from '../../../shared/computer-control/index.ts'
import { errorText } from '../../core/index.ts'
import { sanitizeScreenText } from '../rules/screen-text.ts'

/** What the rules or the person don't allow. */
export class Denied extends Error {
  override readonly name = 'Denied'

  constructor(
    readonly reason: string,
    message: string,
  ) {
    super(message)
  }
}

/** The person has stopped the action, or its turn has ended. */
export class Stopped extends Denied {
  constructor() {
    super('user_stopped', 'The person stopped Vyn.')
  }
}

interface Ending {
  status: 'failed' | 'denied'
  code: string
  message: string
}

/** The words of a failure may be those of another program. */
const clean = (failure: unknown): string =>
  sanitizeScreenText(errorText(failure), COMPUTER_CONTROL_MAX_SUMMARY).text || 'The action failed.'

/** How an action ends that brought nothing. */
export const endingOf = (failure: unknown): Ending => {
  if (failure instanceof Denied) return { status: 'denied', code: failure.reason, message: failure.message }
  const code = failure instanceof ComputerControlFailure ? failure.code : 'helper_failed'
  return { status: 'failed', code, message: clean(failure) }
}
