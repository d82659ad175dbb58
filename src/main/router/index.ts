import { lazy } from '@trpc/server';
import { adviceRouter } from './advice.ts';
import { agentsRouter } from './agents.ts';
import { analyticsRouter } from './analytics.ts';
import { applicationRouter } from './application.ts';
import { armRouter } from './arm.ts';
import { artifactBindingsRouter } from './artifactBindings.ts';
import { auditRouter } from './audit.ts';
import { authRouter } from './auth.ts';
import { browserRouter } from './browser.ts';
import { chatRouter } from './chat.ts';
import { companyStateRouter } from './companyState.ts';
import { connectionsRouter } from './connections.ts';
import { costsRouter } from './costs.ts';
import { customToolsRouter } from './customTools.ts';
import { diagnosticsRouter } from './diagnostics.ts';
import { feedRouter } from './feed.ts';
import { feedbackRouter } from './feedback.ts';
import { guidelinesRouter } from './guidelines.ts';
import { homeRouter } from './home.ts';
import { jobsRouter } from './jobs.ts';
import { knowledgeGapsRouter } from './knowledgeGaps.ts';
import { orgSharedDocsRouter } from './orgSharedDocs.ts';
import { onboardingRouter } from './onboarding.ts';
import { orgArmRouter } from './orgArm.ts';
import { playbookSourcesRouter } from './playbookSources.ts';
import { pluginsRouter } from './plugins.ts';
import { previewsRouter } from './previews.ts';
import { router } from './procedure.ts';
import { programsRouter } from './programs/index.ts';
import { projectsRouter } from './projects.ts';
import { runsRouter } from './runs.ts';
import { searchRouter } from './search.ts';
import { settingsRouter } from './settings.ts';
import { skillCatalogRouter } from './skillCatalog.ts';
import { skillsRouter } from './skills.ts';
import { solutionPacksRouter } from './solutionPacks.ts';
import { sourcedClaimsRouter } from './sourcedClaims.ts';
import { suggestionsRouter } from './suggestions.ts';
import { todosRouter } from './todos.ts';
import { updatesRouter } from './updates.ts';
import { voiceRouter } from './voice.ts';
import { websiteCredentialsRouter } from './websiteCredentials.ts';

/** Every procedure that the window can call. The large groups that the first screen does without load when called. */
export const appRouter = router({
  advice: adviceRouter,
  agents: agentsRouter,
  analytics: analyticsRouter,
  application: applicationRouter,
  arm: armRouter,
  artifactBindings: artifactBindingsRouter,
  artifacts: lazy(async () => (await import('./artifacts/index.ts')).artifactsRouter),
  audit: auditRouter,
  auth: authRouter,
  authoring: lazy(async () => (await import('./authoring/index.ts')).authoringRouter),
  browser: browserRouter,
  chat: chatRouter,
  companyState: companyStateRouter,
  connections: connectionsRouter,
  costs: costsRouter,
  customTools: customToolsRouter,
  datasets: lazy(async () => (await import('./datasets.ts')).datasetsRouter),
  diagnostics: diagnosticsRouter,
  feed: feedRouter,
  feedback: feedbackRouter,
  guidelines: guidelinesRouter,
  home: homeRouter,
  hooks: lazy(async () => (await import('./hooks.ts')).hooksRouter),
  inbox: lazy(async () => (await import('./inbox/index.ts')).inboxRouter),
  jobs: jobsRouter,
  knowledge: lazy(async () => (await import('./knowledge.ts')).knowledgeRouter),
  knowledgeDocs: lazy(async () => (await import('./knowledgeDocs.ts')).knowledgeDocsRouter),
  knowledgeGaps: knowledgeGapsRouter,
  memory: lazy(async () => (await import('./memory.ts')).memoryRouter),
  onboarding: onboardingRouter,
  orgArm: orgArmRouter,
  orgSharedDocs: orgSharedDocsRouter,
  playbooks: lazy(async () => (await import('./playbooks.ts')).playbooksRouter),
  playbookSources: playbookSourcesRouter,
  plugins: pluginsRouter,
  previews: previewsRouter,
  programs: programsRouter,
  projects: projectsRouter,
  rfp: lazy(async () => (await import('./rfp/index.ts')).rfpRouter),
  runs: runsRouter,
  search: searchRouter,
  settings: settingsRouter,
  skillCatalog: skillCatalogRouter,
  skills: skillsRouter,
  solutionPacks: solutionPacksRouter,
  sourcedClaims: sourcedClaimsRouter,
  spreadsheet: lazy(async () => (await import('./spreadsheet.ts')).spreadsheetRouter),
  suggestions: suggestionsRouter,
  todos: todosRouter,
  updates: updatesRouter,
  voice: voiceRouter,
  websiteCredentials: websiteCredentialsRouter,
});

export type AppRouter = typeof appRouter;
