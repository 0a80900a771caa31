/*
 * Puts together what answers the desktop for one Vyn session. A table maps each desktop endpoint
 * to a handler or to a refusal with its reason, and `dispatch` runs a request through it with the
 * session's transport. The document library, the shift list and the PDF download share that same
 * transport, and with it the session check and the lists it holds. The constructor therefore makes
 * the transport before anything else.
 */
import type { VynShift } from '../../../shared/shifts.ts'
import type { DesktopSession } from '../../identity/index.ts'
import type { ApiRequest } from '../api-request.ts'
import { OpenCreations } from '../open-creations.ts'
import { dashboardEndpoints } from './dashboard/index.ts'
import { createVynDocuments } from './documents/index.ts'
import type { VynDocumentsApi } from './documents-api.ts'
import { draftEndpoints } from './drafts/index.ts'
import { dispatch, type Endpoints, refuses } from './endpoints.ts'
import { downloadPdf } from './invoice-pdf.ts'
import { readEndpoints } from './reads/index.ts'
import { createShiftList } from './shifts.ts'
import { type VynServices, type VynSession, VynTransport } from './transport.ts'

/**
 * A later spread replaces an earlier entry of the same name, so a refusal here wins over a handler
 * from the groups above it. An endpoint that is missing altogether is refused too, but with a
 * general reason.
 */
const endpoints: Endpoints = {
  ...readEndpoints,
  ...dashboardEndpoints,
  ...draftEndpoints,
  ...refuses('dashboard activity', 'Vyn has no combined, cursor-safe activity feed', 'dashboard_activity'),
  ...refuses(
    'contact editor options',
    'the mobile API does not expose authoritative contact write capabilities',
    'business_contact_options',
  ),
  ...refuses('product deletion', 'Vyn archives products instead of deleting them', 'delete_product'),
  ...refuses('brand creation', 'the mobile API has no brand mutation', 'create_product_brand'),
  ...refuses('product category creation', 'the mobile API has no category mutation', 'create_product_category'),
  ...refuses(
    'Expense Claims',
    'Vyn expenses use a different accounting and approval contract',
    'expense_claim_form',
    'expense_claim_options',
    'create_expense_claim',
    'update_expense_claim',
    'delete_expense_claim',
  ),
  ...refuses(
    'project task boards',
    'the mobile project API does not expose the desktop task workflow',
    'project_workspace',
    'set_project_task_status',
  ),
}

/**
 * Both parts are needed: the backend's name alone doesn't prove that the Vyn details are there.
 * Null gives false.
 */
export const isVynSession = (session: DesktopSession | null): session is VynSession =>
  session?.backend === 'vyn' && session.vyn !== undefined

/** Answers the desktop's requests from the Vyn POS service, for one session. */
export class VynApiAdapter {
  readonly library: VynDocumentsApi
  readonly shifts: () => Promise<VynShift[]>
  private readonly vyn: VynTransport

  /**
   * The default makes new `OpenCreations` for each adapter. Pass the same one again if it has to
   * outlast a renewal of the session.
   */
  constructor(
    services: VynServices,
    session: VynSession,
    assertActive?: () => void,
    creations = new OpenCreations(services.clock),
    /** That of the same session before its renewal. */
    before?: VynApiAdapter | null,
  ) {
    this.vyn = new VynTransport(services, session, creations, assertActive)
    // Done before the library and the shifts are made, so that they start from a transport that
    // already has the earlier lists.
    if (before) this.vyn.lists.goOnFrom(before.vyn.lists)
    this.library = createVynDocuments(this.vyn)
    this.shifts = createShiftList(this.vyn)
  }

  async request(request: ApiRequest): Promise<unknown> {
    return dispatch(endpoints, this.vyn, request)
  }

  async downloadPdf(doctype: string, name: string): Promise<{ content: Uint8Array<ArrayBuffer> }> {
    return downloadPdf(this.vyn, doctype, name)
  }
}
