export { getInstallationCosts, getInstallationStatus, revealLogsFolder } from './diagnostics.ts';
