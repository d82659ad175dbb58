export { getInstallationCosts } from './getInstallationCosts.ts';
export { getInstallationStatus } from './getInstallationStatus.ts';
export { revealLogsFolder } from './revealLogsFolder.ts';
