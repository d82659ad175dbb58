/*
 * Registers the loaders of two program views when the module is evaluated, then exports the route
 * table that addresses are matched against. The object form of `lazy` lets a route name one export
 * of a module, so several routes can share a module and still draw different components. Three
 * routes also carry a handle whose function starts a data request from the API utilities and the
 * workspace, so that the data can be on its way before the screen asks for it.
 */
import type { RouteObject } from 'react-router';
import { readRoomAhead, registerProgramViews } from './rooms/programViews.ts';
import type { ScreenHandle } from './shell/screens.ts';

// The values are functions and not promises, which leaves the moment of each import to whoever
// calls them.
registerProgramViews({
  inbox: async () => (await import('./programs/inbox/inboxView.tsx')).inboxView,
  rfp: async () => (await import('./programs/rfp/rfpView.tsx')).rfpView,
});

/**
 * `RouteObject` types `handle` loosely, so this wrapper is what gives the inline functions below
 * their checked argument types.
 */
const readAhead = (read: ScreenHandle['readAhead']): ScreenHandle => ({ readAhead: read });

/**
 * The screens there are. Each loads when it is first opened, and the navigation lists only what leads
 * to one of them.
 */
export const screens: RouteObject[] = [
  { path: '/', lazy: { Component: async () => (await import('./home/HomeScreen.tsx')).HomeScreen } },
  { path: '/jobs', lazy: { Component: async () => (await import('./runs/jobs/JobsScreen.tsx')).JobsScreen } },
  {
    path: '/jobs/:playbookId/runs?/:runId?',
    lazy: { Component: async () => (await import('./runs/jobs/JobScreen.tsx')).JobScreen },
  },
  {
    path: '/playbooks/run',
    lazy: { Component: async () => (await import('./runs/LegacyRunRedirect.tsx')).LegacyRunRedirect },
  },
  {
    path: '/settings',
    lazy: { Component: async () => (await import('./settings/SettingsScreen.tsx')).SettingsScreen },
  },
  {
    path: '/connections',
    lazy: {
      Component: async () => (await import('./connections/ConnectionsRedirect.tsx')).ConnectionsRedirect,
    },
  },
  {
    path: '/marketplace',
    lazy: {
      // Leads to the same component as `/connections`; the module is evaluated once, whichever
      // address is opened first.
      Component: async () => (await import('./connections/ConnectionsRedirect.tsx')).ConnectionsRedirect,
    },
  },
  {
    path: '/artifacts/:id?',
    lazy: { Component: async () => (await import('./documents/workbench/WorkbenchView.tsx')).WorkbenchView },
  },
  {
    path: '/playbooks',
    lazy: { Component: async () => (await import('./playbooks/list/PlaybooksView.tsx')).PlaybooksView },
  },
  {
    path: '/playbooks/new',
    lazy: {
      // `/playbooks/:playbookId/runs?/:runId?` matches this address too. The router ranks a fixed
      // segment above a parameter, so `new` is not taken for a playbook's id.
      Component: async () =>
        (await import('./playbooks/authoring/view/PlaybookAuthoringView.tsx')).PlaybookAuthoringView,
    },
  },
  {
    path: '/playbooks/automations/:hookId?',
    lazy: {
      // `/playbooks/automations/new` also lands here, with `hookId` set to `new`, which the screen
      // treats as a request for an empty form.
      Component: async () => (await import('./runs/automations/AutomationsScreen.tsx')).AutomationsScreen,
    },
  },
  {
    path: '/playbooks/:playbookId/runs?/:runId?',
    lazy: {
      // Both trailing segments are optional: `/playbooks/p1` gives no `runId`, and
      // `/playbooks/p1/runs/r7` gives `r7`.
      Component: async () => (await import('./runs/playbook/PlaybookDetailScreen.tsx')).PlaybookDetailScreen,
    },
  },
  {
    path: '/operations',
    lazy: { Component: async () => (await import('./runs/operations/OperationsView.tsx')).OperationsView },
  },
  {
    path: '/tasks',
    lazy: { Component: async () => (await import('./runs/operations/OperationsView.tsx')).TasksRedirect },
  },
  {
    path: '/agents',
    lazy: { Component: async () => (await import('./agents/list/AgentsScreen.tsx')).AgentsScreen },
  },
  {
    path: '/agents/:id',
    lazy: { Component: async () => (await import('./agents/AgentRoute.tsx')).AgentRouteInWorkspace },
  },
  {
    path: '/programs/direct/:agentId',
    lazy: { Component: async () => (await import('./agents/DirectAgentChatView.tsx')).DirectAgentChatView },
  },
  {
    path: '/arm',
    handle: readAhead(({ arm }, { workspaceId, query }) => {
      // Only the plain address is read ahead, with the month as its period. `void` drops the
      // promise, since nothing here waits for the report.
      if (!query) void arm.report.prefetch({ workspaceId, period: 'month' });
    }),
    lazy: { Component: async () => (await import('./agents/usage/ArmScreen.tsx')).ArmScreen },
  },
  {
    path: '/arm/agents/:agentId',
    lazy: { Component: async () => (await import('./agents/usage/ArmScreen.tsx')).ArmScreen },
  },
  {
    path: '/library',
    lazy: { Component: async () => (await import('./documents/workbench/WorkbenchView.tsx')).LibraryScreen },
  },
  {
    path: '/knowledge',
    handle: readAhead(
      ({ knowledgeDocs }, { workspaceId }) => void knowledgeDocs.list.prefetch({ workspaceId }),
    ),
    lazy: {
      Component: async () => (await import('./documents/knowledge/LibraryKnowledge.tsx')).LibraryKnowledge,
    },
  },
  {
    path: '/skills',
    lazy: {
      // A second export of the module behind `/knowledge`; this route starts no request ahead.
      Component: async () => (await import('./documents/knowledge/LibraryKnowledge.tsx')).StudioSkillsView,
    },
  },
  {
    path: '/programs',
    lazy: { Component: async () => (await import('./rooms/list/ProgramsIndexView.tsx')).ProgramsIndexView },
  },
  {
    path: '/programs/new',
    lazy: { Component: async () => (await import('./rooms/new/NewProgramView.tsx')).NewProgramView },
  },
  {
    path: '/programs/rfp',
    lazy: { Component: async () => (await import('./programs/rfp/RfpProgramLayout.tsx')).RfpProgramLayout },
  },
  {
    path: '/programs/rfp/opportunities',
    lazy: {
      Component: async () =>
        (await import('./programs/rfp/opportunities/RfpOpportunitiesPage.tsx')).RfpOpportunitiesPage,
    },
  },
  {
    path: '/programs/rfp/opportunities/:id',
    lazy: {
      Component: async () =>
        (await import('./programs/rfp/opportunities/RfpOpportunityDetailView.tsx')).RfpOpportunityDetailView,
    },
  },
  {
    path: '/programs/:programId',
    handle: readAhead(
      (utils, { workspaceId, params: { programId = '' } }) =>
        void readRoomAhead(utils, { workspaceId, programId }),
    ),
    lazy: {
      // Takes the one-segment program addresses that no fixed route claims: `/programs/p7` comes
      // here, while `/programs/new` and `/programs/rfp` rank higher. A program with either word as
      // its id could not be opened through this route.
      Component: async () => (await import('./rooms/screen/GenericProgramView.tsx')).GenericProgramView,
    },
  },
];
