/*
 * Draws the settings window with its index, its search field and one section at a time. The
 * address is the source of truth: it names the section and, where wanted, the setting to focus, so
 * the index links and the search results both work by changing it. Each navigation brings a new
 * location key, which ends a running search and makes the focus step run afresh. While a search is
 * on, its results stand in front of the section, which stays mounted but hidden.
 */
import { ArrowUpRight } from 'lucide-react';
import { Suspense, useEffect, useRef, useState } from 'react';
import { useLocation, useSearchParams } from 'react-router';
import { ErrorBoundary } from '#renderer/shell/ErrorBoundary.tsx';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { IndexLink, Page, PageHeading, PageIndex } from '#renderer/ui/Page.tsx';
import { isWriting } from '#renderer/ui/pageFocus.ts';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { searchSettings, SECTION_NAMES, type SectionId, type SettingsSearchEntry } from './searchSettings.ts';
import { SECTIONS } from './sections.ts';

/**
 * The index follows the key order of SECTION_NAMES, and the first entry is also the section shown
 * by default.
 */
const listed = (Object.keys(SECTION_NAMES) as SectionId[]).map((id) => ({ id, ...SECTIONS[id] }));

/** The address names the `section`, and with `focus` the setting in it that is brought into view. */
export function SettingsScreen() {
  useSetPageContext('settings');
  const workspaceId = useActiveProjectId();
  const [params, setParams] = useSearchParams();
  const { key: visit } = useLocation();
  // A search belongs to the address at which it was typed: following any link ends it.
  const [search, setSearch] = useState({ visit, query: '' });
  // The typed text counts only while its visit equals the current location key. Text typed at key
  // 'a' gives an empty query once a link has led to key 'b', with no effect needed to clear it.
  const query = search.visit === visit ? search.query : '';
  // A missing or unknown section in the address falls back to the first one.
  const current = listed.find(({ id }) => id === params.get('section')) ?? listed[0];

  // Replaces all the parameters, so an earlier focus does not linger. The navigation also changes
  // the visit, which closes the results and lets the same setting be chosen twice in a row with
  // effect.
  const open = ({ section, target }: SettingsSearchEntry) => setParams({ section, focus: target });

  return (
    <Page
      measure="details"
      index={
        <PageIndex title="Settings">
          <SearchField
            label="Search settings"
            className="mb-3"
            value={query}
            onChange={(typed) => setSearch({ visit, query: typed })}
          />
          {listed.map(({ id, icon }) => (
            <IndexLink key={id} to={`?section=${id}`} icon={icon} current={!query && id === current?.id}>
              {SECTION_NAMES[id]}
            </IndexLink>
          ))}
        </PageIndex>
      }
    >
      {query && <SettingsSearchResults query={query} onSelect={open} />}
      {/* Hidden and not removed, so that a search costs nothing that was typed into the section. */}
      <div hidden={query !== ''}>
        {current && (
          <ErrorBoundary key={`${workspaceId}/${current.id}`}>
            <Suspense
              fallback={
                <>
                  <PageHeading title={SECTION_NAMES[current.id]} />
                  <Sheet>
                    <LoadingRows rows={3} />
                  </Sheet>
                </>
              }
            >
              <current.Content />
              <BringIntoView key={visit} target={params.get('focus')} />
            </Suspense>
          </ErrorBoundary>
        )}
      </div>
    </Page>
  );
}

/** Gives the focus to the setting, as soon as its section has drawn it, unless the owner has gone on to write. */
function BringIntoView({ target }: { target: string | null }) {
  // The hidden marker is drawn beside the section's content, so its parent is the element in which
  // to look for the setting.
  const marker = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const section = marker.current?.parentElement;
    if (!section || !target) return;
    // A row may appear only after its section's query has answered, so the DOM is watched until
    // the setting turns up.
    const observer = new MutationObserver(reveal);
    function reveal() {
      // The target comes from the address and may hold quotes or brackets, which unescaped would
      // break the selector.
      const setting = section?.querySelector<HTMLElement>(`[data-setting="${CSS.escape(target ?? '')}"]`);
      if (!setting) return;
      // The watch ends before the check for writing. In the other order, a setting passed over
      // because the user was typing could still take the focus at a later change of the DOM.
      observer.disconnect();
      if (isWriting()) return;
      setting.scrollIntoView({ block: 'nearest' });
      // Scrolling has been done by the line above, so the focus must not scroll again. The element
      // with data-setting has to be focusable for this to work, for instance through a tabIndex of
      // -1.
      setting.focus({ preventScroll: true, focusVisible: true });
    }
    // Watching starts before the first try, because a try that succeeds disconnects the observer.
    // Started afterwards, it would go on watching a setting already found and take the focus again
    // at the next change.
    observer.observe(section, { childList: true, subtree: true });
    reveal();
    return () => observer.disconnect();
  }, [target]);
  return <span ref={marker} hidden />;
}

interface SettingsSearchResultsProps {
  query: string;
  onSelect: (entry: SettingsSearchEntry) => void;
}

/**
 * Each result is keyed by its target, so a target may occur only once among the matches. The count
 * sits in a status role, which lets screen readers announce it as the query changes.
 */
function SettingsSearchResults({ query, onSelect }: SettingsSearchResultsProps) {
  const matches = searchSettings(query);
  return (
    <>
      <PageHeading
        title="Search settings"
        subtitle={
          <span role="status">
            {matches.length} {matches.length === 1 ? 'result' : 'results'} across all settings
          </span>
        }
      />
      <Sheet>
        {matches.length === 0 && (
          <p className="px-4 py-8 text-center text-ink-2">Try “approval”, “API key”, or “spending limit”.</p>
        )}
        {matches.map((entry) => (
          <button
            key={entry.target}
            type="button"
            onClick={() => onSelect(entry)}
            className="flex w-full items-center gap-3 border-t border-line px-4 py-2.5 text-left first:rounded-t-3 first:border-t-0 last:rounded-b-3 hover:bg-hover"
          >
            <span className="grid flex-1">
              <span className="text-small text-ink-3">{entry.group}</span>
              <span className="font-semibold">{entry.label}</span>
            </span>
            <ArrowUpRight className="text-ink-3" />
          </button>
        ))}
      </Sheet>
    </>
  );
}
