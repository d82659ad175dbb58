/*
 * Lists the sections of an outlined document in order and offers, in its header, the one step that
 * fits the whole: stop the drafting, write what is pending, or move the document on to its next
 * stage. Drafting itself runs in the `drafting` object that the parent hands in; the panel reads
 * from it which section is being written and calls its start and stop. Reordering and stage
 * changes go out through two mutations with a shared outcome. The panel holds no order of its own,
 * so a moved section changes place only when new `sections` come in as props.
 */
import {
  ArrowDown,
  ArrowUp,
  Circle,
  CircleCheck,
  CircleCheckBig,
  PenLine,
  type LucideIcon,
} from 'lucide-react';
import {
  nextLifecycleStages,
  type DocumentLifecycle,
  type OutlineSection,
} from '#shared/schemas/artifact.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useRefreshArtifact } from './useDocumentSaving.ts';
import type { SectionDrafting } from './useSectionDrafting.ts';

/**
 * Doubles as the fallback for a status that the table below does not list, so a row is drawn with
 * some badge in any case.
 */
const PENDING = { icon: Circle, label: 'Not written yet' };

/**
 * Partial over plain strings, so that the type checker makes a lookup deal with a status that has
 * no entry.
 */
const STATUS_BADGE: Partial<Record<string, { icon: LucideIcon; label: string }>> = {
  pending: PENDING,
  drafted: { icon: CircleCheck, label: 'Drafted' },
  approved: { icon: CircleCheckBig, label: 'Approved' },
};

interface OutlinePanelProps {
  artifactId: string;
  lifecycle: DocumentLifecycle;
  /** In their order. */
  sections: OutlineSection[];
  drafting: SectionDrafting;
}

export function OutlinePanel({ artifactId: id, lifecycle, sections, drafting }: OutlinePanelProps) {
  // Both mutations end alike: a toast on failure, a refresh of this artifact on success. The
  // refresh comes from a hook, so it has to be made here in the body and not inside a callback.
  const outcome = { onError: toastError, onSuccess: useRefreshArtifact(id) };
  const update = api.artifacts.update.useMutation(outcome);
  const setLifecycle = api.artifacts.setLifecycle.useMutation(outcome);
  const { isDrafting } = drafting;

  // Takes the section out and puts it back at its new index. With A, B, C, `move(2, 1)` leaves A,
  // B, then inserts C at 1, which gives A, C, B with the orders 0, 1, 2.
  const move = (from: number, to: number) => {
    const moved = sections[from];
    // An index outside the list, such as -1, finds no section and ends the move. While an update
    // is under way the props may still hold the old order, and a second move worked out from it
    // would undo the first.
    if (!moved || !sections[to] || update.isPending) return;
    // `toSpliced` copies, so the array from the props stays as it was. The second index counts in
    // the list that already lacks the moved section.
    const reordered = sections.toSpliced(from, 1).toSpliced(to, 0, moved);
    // The whole list is sent, with every `order` numbered anew from 0, so that no gaps or doubles
    // arise from a move.
    update.mutate({ id, outline: { sections: reordered.map((section, order) => ({ ...section, order })) } });
  };

  const hasPending = sections.some(({ status }) => status === 'pending');
  // Of the stages that may come next, only review and final are offered here. When neither is
  // among them this is undefined, and the header shows no stage button.
  const nextStage = nextLifecycleStages(lifecycle).find((stage) => stage === 'review' || stage === 'final');

  return (
    <aside aria-label="Outline" className="flex w-60 shrink-0 flex-col border-l border-line xl:w-72">
      <header className="flex h-9.25 shrink-0 items-center justify-between border-b border-line pr-2 pl-3">
        <h2 className="text-title">Outline</h2>
        {isDrafting && (
          <Button size="sm" onClick={() => void drafting.stop()}>
            Stop
          </Button>
        )}
        {!isDrafting && hasPending && (
          <Button size="sm" onClick={() => void drafting.start()}>
            Write all
          </Button>
        )}
        {!isDrafting && !hasPending && nextStage && (
          <Button
            size="sm"
            pending={setLifecycle.isPending}
            onClick={() => setLifecycle.mutate({ id, lifecycle: nextStage })}
          >
            {nextStage === 'final' ? 'Mark as final' : 'Move to review'}
          </Button>
        )}
      </header>
      <ol className="min-h-0 overflow-auto">
        {sections.map((section, index) => {
          // The section being written can still have the status pending, so this is asked first:
          // it puts the spinner in place of the badge and hides the Write button.
          const isCurrent = section.id === drafting.sectionId;
          // The capital letter matters: JSX takes a lower-case name for an HTML tag, not for a
          // component held in a variable.
          const { icon: Badge, label } = STATUS_BADGE[section.status] ?? PENDING;
          return (
            <li
              key={section.id}
              className={cn(
                'flex gap-2 border-b border-line px-3 py-2.5 text-ui',
                isCurrent && 'bg-running-tint',
              )}
            >
              {isCurrent ? (
                <Spinner label="Being written" className="mt-px" />
              ) : (
                <Badge
                  role="img"
                  aria-label={label}
                  className={cn('mt-px', section.status === 'pending' ? 'text-ink-3' : 'text-done-ink')}
                />
              )}
              <div className="min-w-0 flex-1">
                <p title={section.title} className="truncate font-medium">
                  {index + 1}. {section.title}
                </p>
                {section.description && (
                  <p className="line-clamp-2 text-small text-ink-2">{section.description}</p>
                )}
                <div className="mt-1.5 flex items-center empty:hidden">
                  {section.status === 'pending' && !isCurrent && (
                    <Button size="sm" disabled={isDrafting} onClick={() => void drafting.start(section.id)}>
                      <PenLine />
                      Write
                    </Button>
                  )}
                  {lifecycle === 'outline' && (
                    <>
                      <IconButton
                        icon={ArrowUp}
                        label={`Move ${section.title} up`}
                        disabled={index === 0 || isDrafting}
                        onClick={() => move(index, index - 1)}
                        className="ml-auto"
                      />
                      <IconButton
                        icon={ArrowDown}
                        label={`Move ${section.title} down`}
                        disabled={index === sections.length - 1 || isDrafting}
                        onClick={() => move(index, index + 1)}
                      />
                    </>
                  )}
                </div>
              </div>
            </li>
          );
        })}
      </ol>
    </aside>
  );
}
