/*
 * Shows one line on the state of the agents, and rotates it with a tip while they are idle.
 * `useStatusMessages` turns the runs into zero to two messages; `StatusNarrative` places tips
 * between them and moves through the positions with a timer. The timer rests while a run is active
 * or while the pointer or the focus is on the line.
 */
import { useEffect, useState } from 'react';
import { AdviceLineView } from '#renderer/chat/launchpad/AdviceLineView.tsx';
import { useEducationAdvice } from '#renderer/chat/launchpad/useEducationAdvice.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { ACTIVE_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { runNotificationName, type WatchedRun } from '#renderer/shell/runs/watchedRun.ts';
import { cn } from '#renderer/ui/cn.ts';

const CYCLE_MS = 8000;
/**
 * Equals the 200 ms of the opacity transition below, so the text changes when the line has faded
 * out.
 */
const FADE_MS = 200;

/** One line at the foot of the window: what the agents are at, in turns with a tip while they are idle. */
export function StatusNarrative({ runs }: { runs: readonly WatchedRun[] }) {
  const messages = useStatusMessages(runs);
  // Runs that wait for the owner count as active too, so they also stop the rotation.
  const isRunning = runs.some(({ status }) => ACTIVE_RUN_STATUSES.has(status));
  const [position, setPosition] = useState(0);
  const [isVisible, setIsVisible] = useState(true);
  const [isHovered, setIsHovered] = useState(false);
  const [isFocused, setIsFocused] = useState(false);

  const advice = useEducationAdvice(!isRunning && position % 2 === 0);
  const hasAdvice = advice.tip !== undefined && !isRunning;
  // Tips take the even positions. Two messages make four: tip, first, tip, second. With no message
  // the tip stands alone as one position.
  const count = hasAdvice ? Math.max(messages.length * 2, 1) : messages.length;

  const turns = `${count} ${isRunning}`;
  const [lastTurns, setLastTurns] = useState(turns);
  // Reset during the render, so an old position is never shown against a new count. The focus is
  // cleared as well, since an element that goes away may not report a blur.
  if (turns !== lastTurns) {
    setLastTurns(turns);
    setPosition(0);
    setIsVisible(true);
    setIsFocused(false);
  }

  const rotates = !isRunning && !isHovered && !isFocused && count > 1;
  useEffect(() => {
    if (!rotates) return;
    let fade: ReturnType<typeof setTimeout> | undefined;
    const cycle = setInterval(() => {
      setIsVisible(false);
      fade = setTimeout(() => {
        setPosition((current) => (current + 1) % count);
        setIsVisible(true);
      }, FADE_MS);
    }, CYCLE_MS);
    // The rotation may stop in the middle of a fade. The pending change is dropped and the line
    // made visible again.
    return () => {
      clearInterval(cycle);
      clearTimeout(fade);
      setIsVisible(true);
    };
  }, [rotates, count]);

  if (count === 0) return null;
  const showsAdvice = hasAdvice && position % 2 === 0;
  // With tips, position 1 gives message 0 and position 3 gives message 1. Even positions give no
  // valid index, but then the tip is shown instead.
  const message = messages[(hasAdvice ? (position - 1) / 2 : position) % messages.length];
  return (
    <div
      onPointerEnter={() => setIsHovered(true)}
      onPointerLeave={() => setIsHovered(false)}
      onFocus={() => setIsFocused(true)}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Focus that moves to another element inside the line does not count as leaving.
        if (!currentTarget.contains(relatedTarget)) setIsFocused(false);
      }}
      className={cn(
        'min-w-0 transition-opacity duration-200',
        !(isVisible || isHovered || isFocused) && 'opacity-0',
      )}
    >
      {showsAdvice ? (
        <AdviceLineView variant="footer" advice={advice} />
      ) : (
        <p title={message} className="truncate">
          {message}
        </p>
      )}
    </div>
  );
}

const isActive = ({ status }: WatchedRun) => ACTIVE_RUN_STATUSES.has(status);

/**
 * What the agents are at, and what they did last. Says nothing in a workspace that has no work yet. Names stand last:
 * many are whole sentences of the owner's.
 */
function useStatusMessages(runs: readonly WatchedRun[]): string[] {
  const now = useMinute();
  const workspaceId = useActiveProjectId();
  const { data: waiting = 0 } = api.home.waitingCount.useQuery({ workspaceId });
  const active = runs.filter(isActive);
  // Those at work come first: the heading tells who waits.
  const working = active.filter(({ status }) => !WAITING_RUN_STATUSES.has(status));
  // `second` just tells one run from several; the number itself comes from the list.
  const [first, second] = working.length > 0 ? working : active;
  if (first) {
    const name = runNotificationName(first);
    if (working.length > 0) return [second ? `${working.length} tasks are under way` : `Under way: ${name}`];
    // Chats and rooms ask as well: the rail counts all of them.
    const count = Math.max(active.length, waiting);
    return [count > 1 ? `${count} things wait for you` : `Waits for you: ${name}`];
  }
  // Takes the first match and does not sort, so the order of `runs` decides which one is called
  // the last.
  const last = runs.find(({ status, endTime }) => status === 'completed' && endTime);
  return last?.endTime
    ? ['Nothing is under way', `Finished ${formatTimeAgo(last.endTime, now)}: ${runNotificationName(last)}`]
    : [];
}
