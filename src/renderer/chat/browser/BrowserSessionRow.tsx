/*
 * Shows one run of browser work: its actions, the latest screenshot and the downloaded files. A
 * finished run folds into a summary line, while a live or compact one stands in an open frame. The
 * picked key lives in the row and is shared: the action list sets it, and the picture beside it
 * shows that action until it is cleared. On a live run the latest view also offers to open and
 * close the live view of the connection the newest action used.
 */
import { Globe, Monitor } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { PageAddress } from '#renderer/browser/PageAddress.tsx';
import { useBrowserLiveState } from '#renderer/browser/useBrowserLiveState.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { countOf } from '#shared/countOf.ts';
import { summarizeRow } from '../model/activity/browserRow.ts';
import type { BrowserRun } from '../model/activity/browserRuns.ts';
import { ActionList, actionLabel } from './ActionList.tsx';
import { DownloadList } from './DownloadList.tsx';

interface BrowserSessionRowProps {
  run: BrowserRun;
  /** The turn is active and this is what its browser is at. */
  live: boolean;
  /** The room whose files a download can join. */
  programId?: string | undefined;
  /**
   * Leaves out the picture and the live controls, and makes the action rows plain text.
   */
  compact?: boolean;
}

/** What an agent did in the browser in one go, and why it was allowed. */
export function BrowserSessionRow({ run, live, programId, compact = false }: BrowserSessionRowProps) {
  const { actions, downloads } = run;
  const summary = summarizeRow(actions, { turnActive: live, downloads: downloads.length });
  // Undefined means the picture follows the latest screenshot.
  const [pickedKey, setPickedKey] = useState<string>();
  // The rows can only be pressed where `LatestView` is there to show the pick.
  const list = <ActionList {...{ actions, live, pickedKey }} onPick={compact ? undefined : setPickedKey} />;
  const body = (
    <>
      {!compact && <LatestView {...{ run, live, pickedKey }} onUnpin={() => setPickedKey(undefined)} />}
      {live && !compact ? (
        <Disclosure defaultOpen indent={false} label={(open) => (open ? 'Hide actions' : 'Show actions')}>
          {list}
        </Disclosure>
      ) : (
        list
      )}
      {downloads.length > 0 && <DownloadList {...{ downloads, programId }} />}
    </>
  );
  // Only a full, finished row folds away. While folded, the refused count still stands in the
  // label, so a refusal can be seen without opening it.
  if (!live && !compact) {
    return (
      <Disclosure
        contentClassName="space-y-2"
        label={
          <>
            <Globe className="size-3.5!" />
            <span>
              {summary.label}
              {downloads.length > 0 && ` · ${countOf(downloads.length, 'download')}`}
              {summary.refused > 0 && <span className="text-failed-ink"> · {summary.refused} refused</span>}
            </span>
          </>
        }
      >
        {body}
      </Disclosure>
    );
  }
  return (
    <section className="space-y-2 rounded-3 border border-line p-3">
      <div className="flex items-center gap-2 text-ui font-medium">
        <Globe className="size-3.5!" />
        Working in the browser
        {live && (
          <span role="status" className="size-1.75 animate-pulse rounded-full bg-running">
            <span className="sr-only">Working</span>
          </span>
        )}
        <span className="ml-auto text-small font-normal text-ink-3">{countOf(summary.total, 'action')}</span>
      </div>
      {body}
    </section>
  );
}

interface LatestViewProps extends Pick<BrowserSessionRowProps, 'run' | 'live'> {
  pickedKey: string | undefined;
  onUnpin: () => void;
}

function LatestView({ run: { actions }, live, pickedKey, onUnpin }: LatestViewProps) {
  // A key that no action has finds nothing, and the view falls back to the latest picture.
  const picked = actions.find(({ key }) => key === pickedKey);
  // Newer actions without a picture are passed over: with pictures on actions 1 and 2 of 4, action
  // 2 is shown.
  const shown = picked ?? actions.findLast(({ screenshot }) => screenshot);
  // Taken from the newest action, not from the one shown, so picking an old row does not turn the
  // live controls to another browser.
  const connectionId = actions.at(-1)?.connectionId;
  const controls = live && connectionId && <LiveControls connectionId={connectionId} />;
  // Before the first screenshot there may still be a browser to watch, so the controls stand
  // alone. When the run is not live this renders nothing.
  if (!shown?.screenshot) return controls;
  // The address stored with the picture goes first, as it belongs to what is seen; the action's
  // own address is the fallback.
  const address = shown.screenshot.pageUrl ?? shown.pageUrl;
  return (
    <div className="flex flex-wrap gap-x-4 gap-y-2">
      <div className="w-72 max-w-full">
        <Screenshot path={shown.screenshot.path} />
      </div>
      <div className="min-w-0 flex-1 basis-44 space-y-2">
        {address && <PageAddress address={address} />}
        <p className="text-small wrap-anywhere text-ink-3">
          {picked
            ? `Screenshot after: ${actionLabel(picked, false)}`
            : 'Updated after each action. Tavrin takes these on your computer; only you see them.'}
        </p>
        {picked && (
          <Button size="sm" onClick={onUnpin}>
            Back to latest
          </Button>
        )}
        {controls}
      </div>
    </div>
  );
}

/** A picture that the browser took after a step. Its file never changes, but goes after some days. */
function Screenshot({ path }: { path: string }) {
  // A file that never changes need not be read twice, so an answer does not go stale. A file that
  // is gone will not come back, so a failed read is repeated neither at once nor when the picture
  // is mounted again.
  const { data, isError } = api.browser.readScreenshot.useQuery(
    { path },
    { staleTime: Infinity, retry: false, retryOnMount: false, refetchOnWindowFocus: false },
  );
  // The fixed shape holds the space while the file is read, so the text beside it does not jump
  // when the picture arrives.
  return (
    <div className="grid aspect-64/45 overflow-hidden rounded-2 border border-line bg-well">
      {data && (
        <img
          src={`data:${data.mimeType};base64,${data.base64}`}
          alt="Latest page the browser showed"
          className="size-full min-h-0 object-cover object-top-left"
        />
      )}
      {isError && <p className="place-self-center text-small text-ink-3">Screenshot not available</p>}
    </div>
  );
}

/** Opens and closes the live view of one connection's browser. */
function LiveControls({ connectionId }: { connectionId: string }) {
  const browser = useBrowserLiveState(connectionId);
  // Until the state is known the view counts as closed, and the button offers to open it.
  const isOpen = browser?.state.open ?? false;
  const setLiveView = api.browser.setLiveView.useMutation({
    // The answer carries the browser's new state, which is applied directly so that the button and
    // the "Showing live" mark change with it.
    onSuccess: (state) => browser?.applyState(state),
    onError: ({ message }) => toast.error(message || 'Could not change the live view'),
  });
  // The button sends the state that is wanted, `open: true` or `open: false`, and not a bare
  // toggle, so a repeated request asks for the same thing.
  return (
    <div className="flex flex-wrap items-center gap-2">
      {isOpen && (
        <span className="flex items-center gap-1.5 text-small text-running-ink">
          <span className="size-1.75 animate-pulse rounded-full bg-running" />
          Showing live
        </span>
      )}
      <Button
        size="sm"
        pending={setLiveView.isPending}
        onClick={() => setLiveView.mutate({ connectionId, open: !isOpen })}
      >
        {!isOpen && !setLiveView.isPending && <Monitor />}
        {isOpen ? 'Stop watching' : 'Watch live'}
      </Button>
    </div>
  );
}
