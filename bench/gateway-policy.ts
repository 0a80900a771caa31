/*
 * Times the gateway's two checks of a request together, for a list and for a large invoice. The
 * samples are built once when the module loads, so making them is not part of the time. The checks
 * run directly in this process, without a window or a server, and the result is a mean and not a
 * median.
 */
import { performance } from 'node:perf_hooks'
import { assertRendererApiAccess, assertRendererApiRequest } from '../main/gateway/index.ts'
import { siteSession } from '../main/identity/scripted-sessions.ts'
import type { RendererApiRequest } from '../shared/api-request.ts'
import { desktopApiPath } from '../shared/endpoint-policy.ts'
import type { Figure } from './figure.ts'

/**
 * The invoice's lines name Store 0, 5, 10 and so on up to 495, so each of their warehouses is
 * among these 500.
 */
const session = {
  ...siteSession,
  warehouses: Array.from({ length: 500 }, (_, index) => ({ name: `Store ${index}`, company: 'Acme' })),
}

const requests: Record<string, RendererApiRequest> = {
  'a list': {
    method: 'GET',
    path: desktopApiPath('list_records'),
    params: { domain: 'sales', preset: 'custom', from: '2025-01-01', to: '2025-12-31', page: 1, page_size: 100 },
  },
  'an invoice of 100 lines': {
    method: 'POST',
    path: desktopApiPath('create_sales_invoice'),
    body: {
      submit: 0,
      payload: {
        company: 'Acme',
        customer: 'Ada',
        postingDate: '2025-01-01',
        dueDate: '2025-01-31',
        discountPercentage: 0,
        updateStock: 0,
        items: Array.from({ length: 100 }, (_, index) => ({
          itemCode: `Lamp ${index}`,
          quantity: 2,
          uom: 'Piece',
          rate: 10,
          discountPercentage: 0,
          warehouse: `Store ${index * 5}`,
        })),
      },
    },
  },
}

/** How long the whole check of one request takes. */
export const gatewayPolicy = (): Figure[] => {
  const rounds = 1000
  const measure = (request: RendererApiRequest) => {
    const start = performance.now()
    for (let round = 0; round < rounds; round++) {
      assertRendererApiRequest(request)
      assertRendererApiAccess(session, request)
    }
    return (performance.now() - start) / rounds
  }
  return Object.entries(requests).map(([name, request]) => {
    // The first thousand rounds are thrown away: they give the engine time to compile the checks,
    // which would otherwise raise the mean.
    measure(request)
    return { name: `policy check of ${name}`, value: measure(request), unit: 'ms', limit: 1 }
  })
}
