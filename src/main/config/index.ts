export { type AppConfig, DataFolderError, getAppConfig, getWorkspaceDir } from './appConfig.ts';
