import { adviceRouter } from './advice.ts';
import { agentsRouter } from './agents.ts';
import { analyticsRouter } from './analytics.ts';
import { applicationRouter } from './application.ts';
import { armRouter } from './arm.ts';
import { artifactBindingsRouter } from './artifactBindings.ts';
import { artifactsRouter } from './artifacts/index.ts';
import { auditRouter } from './audit.ts';
import { authRouter } from './auth.ts';
import { authoringRouter } from './authoring/index.ts';
import { browserRouter } from './browser.ts';
import { chatRouter } from './chat.ts';
import { companyStateRouter } from './companyState.ts';
import { connectionsRouter } from './connections.ts';
import { costsRouter } from './costs.ts';
import { customToolsRouter } from './customTools.ts';
import { datasetsRouter } from './datasets.ts';
import { diagnosticsRouter } from './diagnostics.ts';
import { feedbackRouter } from './feedback.ts';
import { guidelinesRouter } from './guidelines.ts';
import { homeRouter } from './home.ts';
import { hooksRouter } from './hooks.ts';
import { inboxRouter } from './inbox/index.ts';
import { jobsRouter } from './jobs.ts';
import { knowledgeRouter } from './knowledge.ts';
import { knowledgeDocsRouter } from './knowledgeDocs.ts';
import { knowledgeGapsRouter } from './knowledgeGaps.ts';
import { memoryRouter } from './memory.ts';
import { orgSharedDocsRouter } from './orgSharedDocs.ts';
import { playbooksRouter } from './playbooks.ts';
import { onboardingRouter } from './onboarding.ts';
import { orgArmRouter } from './orgArm.ts';
import { playbookSourcesRouter } from './playbookSources.ts';
import { pluginsRouter } from './plugins.ts';
import { previewsRouter } from './previews.ts';
import { router } from './procedure.ts';
import { programsRouter } from './programs/index.ts';
import { projectsRouter } from './projects.ts';
import { rfpRouter } from './rfp/index.ts';
import { runsRouter } from './runs.ts';
import { searchRouter } from './search.ts';
import { settingsRouter } from './settings.ts';
import { skillCatalogRouter } from './skillCatalog.ts';
import { skillsRouter } from './skills.ts';
import { solutionPacksRouter } from './solutionPacks.ts';
import { sourcedClaimsRouter } from './sourcedClaims.ts';
import { spreadsheetRouter } from './spreadsheet.ts';
import { suggestionsRouter } from './suggestions.ts';
import { todosRouter } from './todos.ts';
import { updatesRouter } from './updates.ts';
import { voiceRouter } from './voice.ts';
import { websiteCredentialsRouter } from './websiteCredentials.ts';

/** Every procedure that the window can call. */
export const appRouter = router({
  advice: adviceRouter,
  agents: agentsRouter,
  analytics: analyticsRouter,
  application: applicationRouter,
  arm: armRouter,
  artifactBindings: artifactBindingsRouter,
  artifacts: artifactsRouter,
  audit: auditRouter,
  auth: authRouter,
  authoring: authoringRouter,
  browser: browserRouter,
  chat: chatRouter,
  companyState: companyStateRouter,
  connections: connectionsRouter,
  costs: costsRouter,
  customTools: customToolsRouter,
  datasets: datasetsRouter,
  diagnostics: diagnosticsRouter,
  feedback: feedbackRouter,
  guidelines: guidelinesRouter,
  home: homeRouter,
  hooks: hooksRouter,
  inbox: inboxRouter,
  jobs: jobsRouter,
  knowledge: knowledgeRouter,
  knowledgeDocs: knowledgeDocsRouter,
  knowledgeGaps: knowledgeGapsRouter,
  memory: memoryRouter,
  onboarding: onboardingRouter,
  orgArm: orgArmRouter,
  orgSharedDocs: orgSharedDocsRouter,
  playbooks: playbooksRouter,
  playbookSources: playbookSourcesRouter,
  plugins: pluginsRouter,
  previews: previewsRouter,
  programs: programsRouter,
  projects: projectsRouter,
  rfp: rfpRouter,
  runs: runsRouter,
  search: searchRouter,
  settings: settingsRouter,
  skillCatalog: skillCatalogRouter,
  skills: skillsRouter,
  solutionPacks: solutionPacksRouter,
  sourcedClaims: sourcedClaimsRouter,
  spreadsheet: spreadsheetRouter,
  suggestions: suggestionsRouter,
  todos: todosRouter,
  updates: updatesRouter,
  voice: voiceRouter,
  websiteCredentials: websiteCredentialsRouter,
});

export type AppRouter = typeof appRouter;
