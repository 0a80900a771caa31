// A file of its own, so that the question is loaded when the assistant asks, and without the rest of its feature.
export { VynAiComputerControlConsent } from '../computer-control/index.ts'
