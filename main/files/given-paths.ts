/**
 * The files of this computer that the user has given to the screens: picked in a dialog, dropped on the window, or found
 * in such a folder. No page may name any other.
 */
export class GivenPaths {
  private readonly paths = new Set<string>()

  readonly add = (paths: readonly string[]): void => {
    for (const path of paths) this.paths.add(path)
  }

  has(path: string): boolean {
    return this.paths.has(path)
  }
}
