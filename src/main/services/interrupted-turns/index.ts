export { registerContractObservers } from './observeDenials.ts';
export { recoverDeadChatTurns } from './recoverDeadChatTurns.ts';
