/**
 * Whether the keys reach nothing in particular. What had the focus is gone or switched off, and at most the page as a
 * whole, or a record that covers it, has it instead: whoever knows a better place gives it there.
 */
export const isFocusLost = (): boolean => document.activeElement?.matches('body, main, main [role=dialog]') ?? true
