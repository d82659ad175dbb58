/*
 * Provides the page frame for the workflow list and the automation pages, plus the path helpers
 * and links that go with it. The frame is picked from the current pathname, so one component
 * serves both areas and the children fill the body. Its back link steps back in history where that
 * leads to the same page, and otherwise navigates to its target.
 */
import { ArrowLeft, Plus, Webhook } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link, useLocation, useNavigate } from 'react-router';
import { FromOrganizationButton } from '#renderer/sharing/OrgSharedItems.tsx';
import { placeBefore } from '#renderer/shell/shownPlaces.ts';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { NEW_WORKFLOW } from './authoring/draftPlacement.ts';

export const AUTOMATIONS = '/playbooks/automations';

/**
 * Encoding keeps an id with a slash or question mark within one path segment.
 */
export const playbookPath = (id: string): string => `/playbooks/${encodeURIComponent(id)}`;

/** Who has come from there finds it as they left it. */
export function BackLink({ to, children }: { to: string; children: ReactNode }) {
  const navigate = useNavigate();
  return (
    <Link
      to={to}
      className={cn(buttonStyles({ variant: 'quiet', size: 'sm' }), '-ml-2.5')}
      onClick={(event) => {
        // Going back restores the earlier entry with its query: with to as '/playbooks' and
        // '/playbooks?tab=x' before it, the part ahead of the '?' matches. With no earlier place,
        // or a different one, the Link navigates as usual. The first comparison covers a target
        // that carries a query itself.
        const before = placeBefore();
        // Without a query it is meant with any tab or search.
        if (before !== to && before?.split('?', 1)[0] !== to) return;
        event.preventDefault();
        void navigate(-1);
      }}
    >
      <ArrowLeft />
      {children}
    </Link>
  );
}

const NewLink = ({ to, children }: { to: string; children: ReactNode }) => (
  <Link to={to} className={buttonStyles({ variant: 'accent' })}>
    <Plus />
    {children}
  </Link>
);

/** The frame of the workflows and of the automations. The page of one workflow has its own. */
export function PlaybooksLayout({ children }: { children: ReactNode }) {
  const { pathname } = useLocation();
  if (pathname.startsWith(AUTOMATIONS)) {
    // Pages below the list, such as /playbooks/automations/new, match the prefix too; they lead
    // back to the list and show no New button.
    const isList = pathname === AUTOMATIONS;
    return (
      <Page
        strip={
          <BackLink to={isList ? '/playbooks' : AUTOMATIONS}>
            {isList ? 'Workflows' : 'All automations'}
          </BackLink>
        }
      >
        <PageHeading
          title="Automations"
          subtitle="Event triggers and webhooks. For work that recurs, open a workflow and use its Schedule tab."
          actions={isList && <NewLink to={`${AUTOMATIONS}/new`}>New automation</NewLink>}
        />
        {children}
      </Page>
    );
  }
  return (
    <Page>
      <PageHeading
        title="Workflows"
        subtitle="Reusable multi-step workflows your agents run on demand or on a schedule"
        actions={
          <>
            <Link to={AUTOMATIONS} className={buttonStyles()}>
              <Webhook />
              Automations
            </Link>
            <FromOrganizationButton kind="workflow" />
            <NewLink to={NEW_WORKFLOW}>New workflow</NewLink>
          </>
        }
      />
      {children}
    </Page>
  );
}
