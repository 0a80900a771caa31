/** Remembers the latest values; the oldest go first. */
export class RecentSet {
  /**
   * A Set iterates in the order of insertion, so its first value is the oldest.
   */
  private readonly values = new Set<string>()

  constructor(private readonly limit: number) {}

  has(value: string): boolean {
    return this.values.has(value)
  }

  add(value: string): void {
    // A value already present keeps its place and grows no younger.
    this.values.add(value)
    for (const oldest of this.values) {
      if (this.values.size <= this.limit) return
      this.values.delete(oldest)
    }
  }

  clear(): void {
    this.values.clear()
  }
}
