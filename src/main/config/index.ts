export { type AppConfig, DataFolderError, getAppConfig, getWorkspaceDir } from './appConfig.ts';
export { appVersion } from './appVersion.ts';
