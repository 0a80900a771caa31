/*
 * Answers a dashboard request: the session settles company and location, the service is asked for
 * the period, and its answer becomes the shared snapshot.
 */
import { compact } from '../../../../shared/checks.ts'
import type { DashboardFilters } from '../../../../shared/dashboard.ts'
import type { Asks, Gives } from '../../../../shared/requests/index.ts'
import { VynCapabilityError } from '../../errors.ts'
import { type Endpoints, reads } from '../endpoints.ts'
import { text } from '../readers.ts'
import { companyName, location } from '../scope.ts'
import type { VynTransport } from '../transport.ts'
import { vynDashboardSnapshot } from './snapshot.ts'

export const dashboard = async (
  vyn: VynTransport,
  values: Asks<'dashboard'>,
  timeout?: number,
): Promise<Gives<'dashboard'>> => {
  const { session } = vyn
  const company = companyName(session, values.company)
  // Refused before anything is sent, because figures for all customers would otherwise pass for
  // those of one.
  if (text(values.customer) !== '')
    throw new VynCapabilityError('filtered dashboard customers', 'the Vyn dashboard does not support a customer filter')
  const place = location(session, values.warehouse)
  const { preset, from, to, shift_id } = values
  const data = await vyn.send('GET', '/dashboard', {
    params: { from, to, desktop_summary_version: 1, location_id: place?.id, shift_id },
    timeout,
  })
  // The snapshot repeats the warehouse as it was asked for, while the service was sent the id of
  // the place found for it.
  const filters: DashboardFilters = compact({
    preset,
    from,
    to,
    company,
    warehouse: place && text(values.warehouse),
    shift: shift_id,
  })
  return vynDashboardSnapshot(data, filters, session.currency)
}

/**
 * No timeout is handed on here, so only direct callers of dashboard can set one.
 */
export const dashboardEndpoints: Endpoints = reads({ dashboard: (vyn, values) => dashboard(vyn, values) })
