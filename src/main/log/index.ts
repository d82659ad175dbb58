export { createLogger, type Logger } from './createLogger.ts';
export type { LogEntry } from './LogCaptureStream.ts';
export { capturedLog } from './streams.ts';
