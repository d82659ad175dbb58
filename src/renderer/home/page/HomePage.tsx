import { useEffect, useRef, type ReactNode } from 'react';
import { greetingFor } from '#renderer/chat/standalone/greetingFor.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
import { useMediaQuery } from '#renderer/ui/useMediaQuery.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { usePart } from '#renderer/ui/usePart.ts';
import { useKeptScroll, useKeptState } from '#renderer/ui/wayBack.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import { countWaitingAgents, isAgentWaiting } from '#shared/home/index.ts';
import { ComposeBar } from '../compose/ComposeBar.tsx';
import { FilesIntoChat } from '../compose/FilesIntoChat.tsx';
import { AtWork } from '../launcher/AtWork.tsx';
import { CalendarGlance } from '../widgets/CalendarGlance.tsx';
import { TodosGlance } from '../widgets/TodosGlance.tsx';
import { defaultFeedFilter } from './feedFilter.ts';
import { HomeRanking } from './HomeRanking.tsx';
import { HomeStream } from './HomeStream.tsx';
import { useHomeSurface } from './useHomeSurface.ts';

const loadLauncherTabs = async () => (await import('../launcher/HomeLauncherTabs.tsx')).HomeLauncherTabs;

/** The owner's day: what waits for them, what was done, and who is at work. */
export function HomePage({ onApproachChat }: { onApproachChat: () => void }) {
  useSetPageContext('home');
  const surface = useHomeSurface(useActiveProjectId());
  const [filter, setFilter] = useKeptState('filter', defaultFeedFilter);
  const greeting = greetingFor(new Date(useMinute()));
  const { data: LauncherTabs } = usePart('home launcher', loadLauncherTabs);
  const isNarrow = useMediaQuery('(width < 68.75rem)');
  const viewport = useRef<HTMLDivElement>(null);
  useKeptScroll(viewport);
  const { stack, all, few, isReady } = surface;
  const waiting = (stack.data?.cards ?? []).filter(isAgentWaiting);
  const heading = homeHeading(waiting) ?? greeting;
  const { home, feed } = api.useUtils();
  // The rail and the list of what needs the owner say the same number.
  useEffect(() => {
    void home.waitingCount.invalidate();
    void feed.get.invalidate();
  }, [home, feed, waiting.length]);

  const side = (
    <>
      <AtWork />
      {LauncherTabs && <LauncherTabs />}
    </>
  );
  return (
    <>
      <TopStrip>
        <span className="mr-auto text-ink-2">{useToday()}</span>
        <TodosGlance />
        <CalendarGlance />
        <HomeRanking
          selection={(stack.showAll ? all : few).selection}
          expanded={stack.showAll}
          sort={filter.sort}
          onSort={(sort) => setFilter({ ...filter, sort })}
        />
      </TopStrip>
      <FilesIntoChat className="flex min-h-0 flex-1 gap-9">
        <div className="flex min-w-0 flex-1 flex-col wide:max-w-204">
          <ScrollArea
            // What scrolls away under the compose bar fades instead of being cut.
            className="flex-1 mask-b-from-[calc(100%-1.25rem)]"
            viewportRef={viewport}
            viewportClassName="pt-1.5 pr-7 pb-6 pl-8 wide:pr-0"
          >
            <main>
              {/* The greeting does not show for a moment before it is known whether somebody waits. */}
              <h1 className="min-h-7.5 text-page">{isReady && heading}</h1>
              <HomeStream surface={surface} filter={filter} onFilter={setFilter} />
            </main>
            {isNarrow && <SideColumn className="mt-8">{side}</SideColumn>}
          </ScrollArea>
          <footer className="pt-2.5 pr-7 pb-1 pl-8 wide:pr-0">
            <ComposeBar onApproach={onApproachChat} />
          </footer>
        </div>
        {!isNarrow && (
          <ScrollArea className="w-76 shrink-0" viewportClassName="pt-2.5 pr-7 pb-5">
            <SideColumn>{side}</SideColumn>
          </ScrollArea>
        )}
      </FilesIntoChat>
    </>
  );
}

const SideColumn = ({ className, children }: { className?: string; children: ReactNode }) => (
  <aside aria-label="Work and results" className={className}>
    <div className="space-y-8 text-ui">{children}</div>
  </aside>
);

const NUMBERS = ['No', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine'];

/** The state of the day in one sentence; undefined on a day on which nobody waits. */
function homeHeading(cards: readonly DecisionCard[]): string | undefined {
  const agents = countWaitingAgents(cards);
  if (agents === 0) return undefined;
  // Where an agent asks for several things, the flags below are more than the agents.
  const what = cards.length === agents ? 'you' : `${cards.length} answers from you`;
  return `${NUMBERS[agents] ?? agents} ${agents === 1 ? 'agent is' : 'agents are'} waiting for ${what}`;
}

const format = new Intl.DateTimeFormat('en-US', { weekday: 'long', month: 'long', day: 'numeric' });

/** Today's date in words, also after midnight. */
const useToday = () => format.format(useMinute());
