export const maximumInvoiceQuantity = 999_999_999_999
/** Holds for the rate and gross amount of a line and for the gross total. */
export const maximumInvoiceAmount = 999_999_999_999_999
