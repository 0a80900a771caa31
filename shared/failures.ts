export const errorText = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure))
