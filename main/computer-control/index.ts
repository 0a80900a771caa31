export { registerComputerControlIpc } from './register.ts'
export { type ComputerControlRuntime, createComputerControl } from './runtime.ts'
