// What the panels of an invoice's PDF and e-mail read, and what a saved e-mail makes stale.

import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { CommunicationAccounts } from '../../../shared/communications.ts'
import type { DocumentPdfTarget } from '../../../shared/document-pdf.ts'
import { desktopBridge } from '../../desktop-bridge.ts'

/** Read at every opening: the formats are the server's, and it may have others by now. */
export const usePdfOptions = ({ doctype, name }: DocumentPdfTarget) => {
  const documents = desktopBridge()?.documents
  return useQuery({
    queryKey: ['document-pdf-options', doctype, name],
    queryFn: () => {
      if (!documents) throw new Error('Orvanta cannot make PDFs here.')
      return documents.pdfOptions({ doctype, name })
    },
    enabled: documents?.pdfOptions !== undefined,
    staleTime: 0,
  })
}

const readAccounts = async (): Promise<CommunicationAccounts> => {
  const communications = desktopBridge()?.communications
  if (communications?.accountsWithStatus) return communications.accountsWithStatus()
  return { accounts: (await communications?.accounts()) ?? [], native: null }
}

export const useMailAccounts = () =>
  useQuery({ queryKey: ['communication-accounts', 'with-status'], queryFn: readAccounts, staleTime: 0 })

export const useEmailSaved = () => {
  const client = useQueryClient()
  return () => void client.invalidateQueries({ queryKey: ['communication-history'] })
}
