import type { DashboardSnapshot } from '../../shared/dashboard.ts'

/** The figures of two days, with everything that a snapshot can say. */
export const snapshotOf = (changes: Partial<DashboardSnapshot> = {}): DashboardSnapshot => ({
  schemaVersion: 2,
  generatedAt: '2025-03-12T09:00:00Z',
  currency: 'AED',
  filters: { preset: 'custom', from: '2025-03-11', to: '2025-03-12' },
  pulse: { granularity: 'day', from: '2025-03-11', to: '2025-03-12' },
  availability: {
    cashflow: 'measured',
    invoices: 'measured',
    expenses: 'measured',
    revenue: 'measured',
    grossProfit: 'measured',
    netProfit: 'measured',
    purchases: 'measured',
    stock: 'measured',
  },
  cashflow: {
    balanceKind: 'balance',
    currentBalance: 900,
    moneyIn: { value: 300, previous: 200, changePercent: 50 },
    moneyOut: { value: 100 },
    points: [
      { label: '2025-03-11', moneyIn: 100, moneyOut: 0, cashBalance: 800 },
      { label: '2025-03-12', moneyIn: 200, moneyOut: 100, cashBalance: 900 },
    ],
  },
  invoices: { total: { value: 400 }, paid: 300, unpaid: 100, overdue: 40, notYetDue: 60, outstanding: 100 },
  expenses: {
    source: 'generalLedger',
    total: { value: 50 },
    payments: { total: 50, paid: 50, unpaid: 0 },
    expenseClaims: { total: { value: 30 }, payments: { total: 30, paid: 10, unpaid: 20 } },
  },
  expenseDistribution: {
    source: 'categories',
    availability: 'measured',
    total: 3,
    items: ['Rent', 'Fuel', 'Tea'].map(name => ({ id: name, name, amount: 1 })),
  },
  profit: {
    revenue: 400,
    cogs: 300,
    grossProfit: 100,
    netProfit: 50,
    points: [
      { label: '2025-03-11', revenue: 100, grossProfit: 25, netProfit: 0 },
      { label: '2025-03-12', revenue: 300, grossProfit: 75, netProfit: 50 },
    ],
  },
  purchases: {
    total: { value: 80 },
    paid: 80,
    unpaid: 0,
    overdue: 0,
    notYetDue: 0,
    outstanding: 0,
    points: [
      { label: '2025-03-11', value: 80 },
      { label: '2025-03-12', value: 0 },
    ],
  },
  stock: { totalItems: 9, lowStock: 1, outOfStock: 0, alerts: [] },
  trendingProducts: [],
  mostPurchased: [],
  topCustomers: [],
  topSuppliers: [],
  recentTransactions: [],
  ...changes,
})
