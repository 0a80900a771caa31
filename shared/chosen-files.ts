// Files that the user picks in a dialog of the system, for screens that can't reach the disk.

import type { ProductImage } from './requests/product-image.ts'

/** A finished export, and the name under which the dialog offers to save it. */
export interface SaveFileRequest {
  filename?: string
  content: string
}

export type ProductMediaSelection = ProductImage
