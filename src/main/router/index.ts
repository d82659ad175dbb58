/*
 * Joins the routers of all areas into the one tree that the window calls, where the key is the
 * first part of a procedure's path: inbox.check runs check in the inbox router. Seven groups are
 * imported at the top and are ready at startup. The others sit behind lazy, so their modules are
 * imported on the first call into the group and kept from then on. Importing one of those modules
 * statically as well would load it at startup and undo the gain, and an error while such a module
 * loads shows up only at that first call.
 */
import { lazy } from '@trpc/server';
import { applicationRouter } from './application.ts';
import { authRouter } from './auth.ts';
import { feedRouter } from './feed.ts';
import { homeRouter } from './home.ts';
import { onboardingRouter } from './onboarding.ts';
import { router } from './procedure.ts';
import { programsRouter } from './programs/index.ts';
import { settingsRouter } from './settings.ts';

/** Every procedure that the window can call. The groups that the first screen does without load when called. */
export const appRouter = router({
  advice: lazy(async () => (await import('./advice.ts')).adviceRouter),
  agents: lazy(async () => (await import('./agents.ts')).agentsRouter),
  analytics: lazy(async () => (await import('./analytics.ts')).analyticsRouter),
  application: applicationRouter,
  arm: lazy(async () => (await import('./arm.ts')).armRouter),
  artifactBindings: lazy(async () => (await import('./artifactBindings.ts')).artifactBindingsRouter),
  artifacts: lazy(async () => (await import('./artifacts/index.ts')).artifactsRouter),
  audit: lazy(async () => (await import('./audit.ts')).auditRouter),
  auth: authRouter,
  authoring: lazy(async () => (await import('./authoring/index.ts')).authoringRouter),
  browser: lazy(async () => (await import('./browser.ts')).browserRouter),
  chat: lazy(async () => (await import('./chat.ts')).chatRouter),
  companyState: lazy(async () => (await import('./companyState.ts')).companyStateRouter),
  connections: lazy(async () => (await import('./connections.ts')).connectionsRouter),
  costs: lazy(async () => (await import('./costs.ts')).costsRouter),
  customTools: lazy(async () => (await import('./customTools.ts')).customToolsRouter),
  datasets: lazy(async () => (await import('./datasets.ts')).datasetsRouter),
  diagnostics: lazy(async () => (await import('./diagnostics.ts')).diagnosticsRouter),
  feed: feedRouter,
  feedback: lazy(async () => (await import('./feedback.ts')).feedbackRouter),
  guidelines: lazy(async () => (await import('./guidelines.ts')).guidelinesRouter),
  home: homeRouter,
  hooks: lazy(async () => (await import('./hooks.ts')).hooksRouter),
  inbox: lazy(async () => (await import('./inbox/index.ts')).inboxRouter),
  jobs: lazy(async () => (await import('./jobs.ts')).jobsRouter),
  knowledge: lazy(async () => (await import('./knowledge.ts')).knowledgeRouter),
  knowledgeDocs: lazy(async () => (await import('./knowledgeDocs.ts')).knowledgeDocsRouter),
  knowledgeGaps: lazy(async () => (await import('./knowledgeGaps.ts')).knowledgeGapsRouter),
  memory: lazy(async () => (await import('./memory.ts')).memoryRouter),
  onboarding: onboardingRouter,
  orgArm: lazy(async () => (await import('./orgArm.ts')).orgArmRouter),
  orgSharedDocs: lazy(async () => (await import('./orgSharedDocs.ts')).orgSharedDocsRouter),
  playbooks: lazy(async () => (await import('./playbooks.ts')).playbooksRouter),
  playbookSources: lazy(async () => (await import('./playbookSources.ts')).playbookSourcesRouter),
  plugins: lazy(async () => (await import('./plugins.ts')).pluginsRouter),
  previews: lazy(async () => (await import('./previews.ts')).previewsRouter),
  programs: programsRouter,
  projects: lazy(async () => (await import('./projects.ts')).projectsRouter),
  rfp: lazy(async () => (await import('./rfp/index.ts')).rfpRouter),
  runs: lazy(async () => (await import('./runs.ts')).runsRouter),
  search: lazy(async () => (await import('./search.ts')).searchRouter),
  settings: settingsRouter,
  skillCatalog: lazy(async () => (await import('./skillCatalog.ts')).skillCatalogRouter),
  skills: lazy(async () => (await import('./skills.ts')).skillsRouter),
  solutionPacks: lazy(async () => (await import('./solutionPacks.ts')).solutionPacksRouter),
  sourcedClaims: lazy(async () => (await import('./sourcedClaims.ts')).sourcedClaimsRouter),
  spreadsheet: lazy(async () => (await import('./spreadsheet.ts')).spreadsheetRouter),
  suggestions: lazy(async () => (await import('./suggestions.ts')).suggestionsRouter),
  todos: lazy(async () => (await import('./todos.ts')).todosRouter),
  updates: lazy(async () => (await import('./updates.ts')).updatesRouter),
  voice: lazy(async () => (await import('./voice.ts')).voiceRouter),
  websiteCredentials: lazy(async () => (await import('./websiteCredentials.ts')).websiteCredentialsRouter),
});

/**
 * Carries the names, inputs and outputs of all procedures to a typed client. Being a type, it
 * vanishes when the code is built, so a client that brings it in with import type pulls in none of
 * the routers. The lazy groups are included with their full types, since TypeScript follows the
 * dynamic imports. It is derived from the value above, so a renamed procedure or a changed input
 * schema turns up as a type error at the typed calls that use it, with no second list to keep in
 * step.
 */
export type AppRouter = typeof appRouter;
