import { Hourglass } from 'lucide-react'
import { StateView } from '../kit/index.ts'

/** Stands where a page will be, so that no link leads nowhere. */
export const ComingPage = ({ name }: { name: string }) => (
  <StateView icon={<Hourglass size={22} strokeWidth={1.75} aria-hidden="true" />} title={`${name}: not there yet`}>
    This page comes with a later version of Orvanta.
  </StateView>
)
