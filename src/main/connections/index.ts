export { ensureFreshAccessToken } from './account/accessToken.ts';
export { authServiceUrl } from './account/accountSettings.ts';
export { AccountServiceError, authFetch, authFetchJson } from './account/authFetch.ts';
export { pollGithubLogin, startGithubLogin } from './account/githubLogin.ts';
export { loginWithGoogle } from './account/googleLogin.ts';
export { orgFetch, type OrgFetchOptions } from './account/orgFetch.ts';
export {
  getAuthCredential,
  getAuthSessionGeneration,
  getSignInStatus,
  signedInUser,
  signOut,
} from './account/session.ts';
export { ownersName } from './account/ownersName.ts';
export { acceptTerms, getTermsConsent, hasKnownOwner, openTerms } from './account/terms.ts';
export { completeDeviceOAuth, startDeviceOAuth, type DeviceSignIn } from './authorization/deviceSignIn.ts';
export { startEmbeddedOAuth } from './authorization/embeddedSignIn.ts';
export { startOAuth } from './authorization/oauthSignIn.ts';
export { startRemoteOAuth } from './authorization/remoteSignIn.ts';
export type { CachedTool, ToolAnnotations } from './bridge/cachedTool.ts';
export type { BridgeState, DiscoveredTools, ToolObserver } from './bridge/bridgeState.ts';
export { getConnectionCallStats, listConnectionCalls, type ConnectionCallStats } from './bridge/callLog.ts';
export { getMcpCallToolTimeoutMs, NOT_YET_CONNECTED, type ToolCallResult } from './bridge/callTool.ts';
export { readConnectionConfig, sealConnectionConfig, STORED_SECRET } from './bridge/connectionConfig.ts';
export {
  classifyConnectionError,
  classifyRestoreError,
  type ConnectionErrorCode,
} from './bridge/errors/classifyConnectionError.ts';
export { friendlyError } from './bridge/errors/friendlyError.ts';
export { redactSecrets, redactSecretsDeep } from './bridge/errors/redactSecrets.ts';
export { MIN_MASKED_LENGTH, SecretMask } from './bridge/secrets/secretMask.ts';
export { getProcessRss } from './bridge/getProcessRss.ts';
export { serviceCause } from './bridge/health/serviceCause.ts';
export { isServiceFailure } from './bridge/health/serviceDegradation.ts';
export type { MCPBridge } from './bridge/MCPBridge.ts';
export { listOpenFiles, type OpenFolder } from './bridge/listOpenFiles.ts';
export { fileInOpenFolder, LOCAL_FILES } from './bridge/openFolders.ts';
export { mcpBridge } from './bridge/theBridge.ts';
export { builtinNeedsSignIn, builtinSignInMissing } from './bridge/signIn/builtinSignIn.ts';
export { resolveOAuthCredentials, type OAuthClient } from './bridge/signIn/oauthClients.ts';
export { ReauthRequiredError } from './bridge/signIn/reauthRequiredError.ts';
export { commandExists } from './bridge/transports/assertCommandExists.ts';
export { parsePackageFromArgs } from './bridge/transports/bundledPackages.ts';
export { resolveShellPath } from './bridge/transports/shellPath.ts';
export { buildStdioEnv } from './bridge/transports/stdioEnv.ts';
export { QUICKBOOKS_REALM_ID, REFRESH_TOKEN_KEY } from './catalog/accountTemplates.ts';
export {
  assertIntegrationCatalogValid,
  findTemplate,
  getIntegrationId,
  INTEGRATION_CATALOG,
  isIntegrationCatalogId,
  templateFor,
  toAgentToolWhitelist,
} from './catalog/integrationCatalog.ts';
export {
  isRemoteIntegration,
  isServerAuthIntegration,
  type IntegrationTemplate,
  type SetupField,
} from '#shared/integrationTemplate.ts';
export { BROWSER_INTEGRATION_ID } from '#shared/integrationTemplate.ts';
export { rejectPendingFlow, resolvePendingFlow } from './oauth/pendingFlows.ts';
export { connectionUpdateChecker, type UpdateCheck } from './packages/connectionUpdateChecker.ts';
export type { PackageSecurityResult } from './packages/checkPackageSecurity.ts';
export { browseRegistry } from './setup/browseRegistry.ts';
export { configureConnection } from './setup/configureConnection.ts';
export { installFromCatalog } from './setup/installFromCatalog.ts';
export { listConnectionEvents, logAuditEvent, type ConnectionEventType } from './setup/logAuditEvent.ts';
export {
  createConnection,
  listConnections,
  removeConnection,
  renameConnection,
  testConnection,
  updateToolSettings,
} from './setup/ownerConnections.ts';
export { updateToLatest } from './setup/updateToLatest.ts';
export { listCredentialSources, type CredentialSource } from './sources/listCredentialSources.ts';
export {
  isPlatformManagedSource,
  managedSourceProblem,
  resolveManagedSource,
  type ManagedCredential,
} from './sources/managedSources.ts';
export {
  createPlaybookSource,
  deletePlaybookSource,
  deletePlaybookSourceCredentials,
  deleteWorkspaceSourceKeys,
  listPlaybookSources,
  storeWorkspaceSourceKeys,
  testPlaybookSource,
  updatePlaybookSource,
} from './sources/playbookSources.ts';
export {
  prepareSourceAwareToolCall,
  sourceWithoutKey,
  type SourcePreparation,
} from './sources/prepareSourceAwareToolCall.ts';
export {
  getWorkspaceLevelSourceCredential,
  isCredentialOfConnection,
  sourceCredentialName,
  workspaceCredentialName,
  workspaceSourceCredentialNames,
} from './sources/sourceCredentials.ts';
export { requestedSourceIds, sourceTypeIdsForConnection } from './sources/sourceLookups.ts';
export { writeBackSourceHealth } from './sources/writeBackSourceHealth.ts';
export { bareMcpToolName, parseConnectionId, qualifiedToolName } from './tools/names/toolNames.ts';
export type { CurationTags, FullCatalogEntry } from './tools/toolCatalog.ts';
export { provideConnections } from './provideConnections.ts';
export { startConnections } from './startConnections.ts';
export { exportConfig } from './transfer/exportConfig.ts';
export { importConfig, importFromClaudeDesktop } from './transfer/importConfig.ts';
export {
  deleteConnectionCredential,
  deleteConnectionCredentials,
  getConnectionCredential,
  storeConnectionCredential,
} from './vault/connectionCredentials.ts';
export { deleteCredentialRow, readCredentialRow, upsertCredentialRow } from './vault/credentialRows.ts';
export {
  formatCredentialRef,
  looksSensitive,
  parseCredentialToken,
  replaceCredentialTokens,
  type CredentialRef,
} from './vault/credentialTokens.ts';
export {
  approveCredentialHost,
  approveCredentialReceiver,
  getApprovedHosts,
  isReceiverApproved,
  normalizeHost,
  revokeHostBindings,
  type CredentialReceiver,
} from './vault/hostApprovals.ts';
export {
  deleteNamedCredential,
  deleteNamedCredentialField,
  getNamedCredential,
  listNamedCredentials,
  MIN_SECRET_LENGTH,
  storeNamedCredential,
  type NamedCredential,
} from './vault/namedCredentials.ts';
export {
  collectPlaybookCredentialRefs,
  credentialUsage,
  extractCredentialRefs,
} from './vault/playbookCredentialRefs.ts';
export {
  credentialHome,
  CredentialNameTakenError,
  listWebsiteCredentials,
  saveWebsiteCredential,
} from './vault/websiteCredentials.ts';
export { resolveManagedWebSearch } from './sources/managedWebSearch.ts';
export { inferToolContract } from './tools/contracts/inferToolContract.ts';
export {
  builtinConfigFor,
  ensureBuiltinConnections,
  findBuiltinConnection,
  fireBuiltinConnect,
  installBuiltinConnection,
} from './setup/builtinConnections.ts';
export { getUseCredentialNameAliasesFor } from './sources/credentialAliases.ts';
export {
  ensureManagedGovconConfigWarm,
  ensureManagedHigherGovConfigWarm,
  refreshManagedGovconConfig,
  refreshManagedHigherGovConfig,
} from './sources/managedSwitches.ts';
export { listCatalogEntries, readStoredSetup } from './setup/setupForm.ts';
export { withoutSecrets as scrubConnectionSecrets } from './bridge/connectionConfig.ts';
export { insertCatalogConnection } from './setup/connectionRow.ts';
export { isSettingName, wordsOf } from './bridge/secrets/secretParts.ts';
export { resultText } from './bridge/clientCalls.ts';
export { ToolCallRefusedError } from './bridge/assertCallAllowed.ts';
export { resolveEmbeddedEnv } from './bridge/signIn/oauthClients.ts';
export { readSignInClient } from './authorization/signInClient.ts';
