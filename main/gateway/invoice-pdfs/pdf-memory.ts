import { randomUUID } from 'node:crypto'
import type { DocumentPdfSnapshot } from '../../../shared/document-pdf.ts'
import type { DocumentPdfReceipt } from './receipt.ts'

const MOST_PREVIEWS = 32
const MOST_BYTES = 64 * 1024 * 1024

type PdfDetails = Omit<DocumentPdfReceipt, 'content'>

/** A PDF that the server keeps has no bytes here: it is fetched again whenever it is used. */
interface Preview {
  doctype: string
  name: string
  selection: string
  receipt: PdfDetails
  content: Uint8Array | null
}

export interface PreparedDocumentPdf {
  content: Uint8Array
  pdf: DocumentPdfSnapshot
}

export const prepared = (previewId: string, receipt: PdfDetails, content: Uint8Array): PreparedDocumentPdf => {
  const { filename, formatKey, sourceModified, receiptId, sha256, statement, asOf } = receipt
  return {
    content,
    pdf: { previewId, filename, formatKey, sourceModified, receiptId, sha256, statement, asOf },
  }
}

/** The document PDFs that were prepared for the signed-in user. They never outlive the user's session scope. */
export class PdfMemory {
  /** Work that began under an earlier generation must not add to this one. */
  generation = 0
  /** The oldest first. */
  private readonly previews = new Map<string, Preview>()
  private readonly selections = new Map<string, string>()

  forget(): void {
    this.generation++
    this.previews.clear()
    this.selections.clear()
  }

  preview(id: string): Preview | undefined {
    return this.previews.get(id)
  }

  /** The preview that was last made of these choices. */
  chosen(selection: string): string | undefined {
    return this.selections.get(selection)
  }

  /** The next PDF of this document is made anew, whatever was chosen; one that is named by its id stays. */
  forgetChoices({ doctype, name }: Pick<Preview, 'doctype' | 'name'>): void {
    for (const preview of this.previews.values())
      if (preview.doctype === doctype && preview.name === name) this.selections.delete(preview.selection)
  }

  remember(
    target: Pick<Preview, 'doctype' | 'name' | 'selection'>,
    { content, ...receipt }: DocumentPdfReceipt,
  ): PreparedDocumentPdf {
    const id = randomUUID()
    this.previews.set(id, { ...target, receipt, content: receipt.receiptId === null ? content : null })
    this.selections.set(target.selection, id)
    let bytes = 0
    for (const preview of this.previews.values()) bytes += preview.content?.byteLength ?? 0
    for (const [oldest, preview] of this.previews) {
      if (this.previews.size <= MOST_PREVIEWS && bytes <= MOST_BYTES) break
      bytes -= preview.content?.byteLength ?? 0
      this.previews.delete(oldest)
      if (this.selections.get(preview.selection) === oldest) this.selections.delete(preview.selection)
    }
    return prepared(id, receipt, content)
  }
}
