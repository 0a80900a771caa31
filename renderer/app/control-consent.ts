// Loaded when the assistant asks: by its feature's door everything else of that would come along.
export { VynAiComputerControlConsent } from '../computer-control/index.ts'
