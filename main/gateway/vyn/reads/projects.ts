/*
 * Reshapes a project record into a list row and a detail, without a request of its own. A project
 * without a name is called by its id in both, as in "Project 1".
 */
import { datePart, firstText, numeric, text } from '../readers.ts'
import { compactFields, field, NO_ACTIONS } from './fields.ts'
import type { DetailProjection, RowProjection } from './source.ts'

/**
 * The currency passed in is ignored for the session's: a list answered in KWD still gives rows in
 * EUR to a session in EUR. The subtitle is the client, or else the owner.
 */
export const projectRecord: RowProjection = (record, _currency, session) => ({
  id: text(record.id),
  title: text(record.name) || `Project ${text(record.id)}`,
  subtitle: firstText(record.client_name, record.owner_name),
  date: datePart(record.due_date),
  status: text(record.status),
  currency: session.currency,
  metadata: { customer: text(record.client_name), percentComplete: numeric(record.progress_percent) },
})

/**
 * Unlike the row, the detail keeps the currency it is given.
 */
export const projectDetail: DetailProjection = ({ id, record, currency }) => ({
  id,
  domain: 'projects',
  doctype: 'Project',
  title: text(record.name) || `Project ${id}`,
  status: text(record.status),
  currency,
  fields: compactFields([
    field('customer', 'Client', record.client_name),
    field('project_manager', 'Owner', record.owner_name),
    field('expected_start_date', 'Start date', datePart(record.start_date), 'Date'),
    field('expected_end_date', 'Due date', datePart(record.due_date), 'Date'),
    field('percent_complete', 'Progress', record.progress_percent, 'Float'),
    field('estimated_costing', 'Budget', record.budget, 'Currency', currency),
    field('total_costing_amount', 'Spent', record.spent, 'Currency', currency),
    field('notes', 'Description', record.description),
  ]),
  lineItems: [],
  actions: NO_ACTIONS,
})
