export { createLogger } from './createLogger.ts';
export { capturedLog } from './streams.ts';
