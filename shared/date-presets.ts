/** The periods that a dashboard or a list can be asked for by name; "custom" is one chosen by its dates. */
export const datePresets = [
  'today',
  'yesterday',
  'last_7_days',
  'last_30_days',
  'this_week',
  'last_week',
  'this_month',
  'last_month',
  'this_quarter',
  'this_year',
  'custom',
] as const
