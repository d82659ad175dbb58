export { appVersion, DataFolderError, getAppConfig, getWorkspaceDir } from './appConfig.ts';
