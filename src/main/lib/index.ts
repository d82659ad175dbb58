export * from './documents/index.ts';
export * from './events/index.ts';
export * from './flags/index.ts';
export * from './schedules/index.ts';
export * from './search/index.ts';
export { describeWorkspaceResources } from './describeWorkspaceResources.ts';
export { ServiceError } from './ServiceError.ts';
