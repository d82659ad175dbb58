export { claimInstance, InstanceBusyError, type OnlyInstance } from './claimInstance.ts';
export { lockFile } from './fileLock.ts';
export { registerUrlScheme } from './registerUrlScheme.ts';
