export { type AppConfig, appVersion, DataFolderError, getAppConfig, getWorkspaceDir } from './appConfig.ts';
