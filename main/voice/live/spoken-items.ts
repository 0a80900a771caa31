const REMEMBERED = 64

const remember = (items: Set<string>, item: string): void => {
  items.add(item)
  const [oldest] = items
  if (items.size > REMEMBERED && oldest !== undefined) items.delete(oldest)
}

/** What the assistant says, piece by piece: which one is heard now, and which the user doesn't want to hear. */
export class SpokenItems {
  /** The sound that comes now belongs to it. */
  current: string | null = null
  private readonly played = new Set<string>()
  private readonly blocked = new Set<string>()

  /** False for one that was interrupted. */
  begin(item: string): boolean {
    if (this.blocked.has(item)) return false
    this.current = item
    remember(this.played, item)
    return true
  }

  hasPlayed(item: string): boolean {
    return this.played.has(item)
  }

  isBlocked(item: string): boolean {
    return this.blocked.has(item)
  }

  /** Nothing more of it is to be heard or read. */
  block(item: string): void {
    remember(this.blocked, item)
    if (this.current === item) this.current = null
  }
}
