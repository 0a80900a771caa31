/** What an activated notification leads to, until the page asks for it. It goes only to the account that it was for. */
export class OpenedTarget<T> {
  private opened: { target: T; owner: string } | null = null

  /** `owner` names the signed-in account, or what it may do; null while there is none. */
  constructor(private readonly owner: () => string | null) {}

  /** False without an account: then there is nothing to show. */
  open(target: T): boolean {
    const owner = this.owner()
    if (owner === null) return false
    this.opened = { target, owner }
    return true
  }

  /** Answers it once. */
  take(): T | null {
    const { opened } = this
    this.opened = null
    return opened && opened.owner === this.owner() ? opened.target : null
  }

  forget(): void {
    this.opened = null
  }
}
