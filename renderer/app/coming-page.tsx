import { Hourglass } from 'lucide-react'
import { StateView } from '../kit/index.ts'

/** Stands where a page will be, so that no link leads nowhere. */
export const ComingPage = ({ name }: { name: string }) => (
  <StateView icon={Hourglass} title={`${name}: not there yet`}>
    This page comes with a later version of Orvanta.
  </StateView>
)
