/** Why an action could not be done, as a code for the service and a sentence for the person. */
export class ComputerControlFailure extends Error {
  override readonly name: string = 'ComputerControlFailure'

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message)
  }
}

/** A failure of what reaches other programs. */
export class DriverError extends ComputerControlFailure {
  override readonly name = 'DriverError'
}
