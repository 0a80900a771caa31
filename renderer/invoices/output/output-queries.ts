// What the panels of an invoice's PDF and e-mail read.

import { useQuery } from '@tanstack/react-query'
import type { DocumentPdfTarget } from '../../../shared/document-pdf.ts'
import { desktopBridge } from '../../desktop-bridge.ts'

/** Read at every opening: the formats are the server's, and it may have others by now. */
export const usePdfOptions = ({ doctype, name }: DocumentPdfTarget) =>
  useQuery({
    queryKey: ['document-pdf-options', doctype, name],
    queryFn: () => desktopBridge().documents.pdfOptions({ doctype, name }),
    staleTime: 0,
  })

export const useMailAccounts = () =>
  useQuery({
    queryKey: ['communication-accounts', 'with-status'],
    queryFn: () => desktopBridge().communications.accountsWithStatus(),
    staleTime: 0,
  })
