/*
 * Shows company facts in four groups and lets the owner confirm, reject, edit, add or retire them.
 * Two queries feed the groups. Confirming and rejecting run at once through perform, whereas
 * retiring first parks its mutation in state until the ConfirmDialog is accepted. Adding and
 * editing go through the dialogs, which send their own mutations and then call refresh. After
 * either path both queries are invalidated, so the lists come from the server and are not patched
 * locally.
 */
import { Archive, BadgeCheck, Pencil, Plus } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { typeLabel } from '../graph/entities.ts';
import { EditFactDialog, FactDialog, type CompanyFact, type FactDraft } from './factDialogs.tsx';

/**
 * Takes no arguments, so that a mutation with its input already bound can be handed around, kept
 * in state and started later by perform.
 */
type Act = () => Promise<unknown>;

/** The facts that agents are told, and those that wait for the owner's word. */
export function CompanyFactsView({ workspaceId }: { workspaceId: string }) {
  const utils = api.useUtils();
  // With a staleTime of 0 cached facts count as stale at once, so opening the view again refetches
  // them while the cached ones are shown.
  const facts = api.companyState.listFacts.useQuery({ workspaceId }, { staleTime: 0 });
  const learnt = api.knowledge.listLearntFacts.useQuery({ workspaceId }, { staleTime: 0 });
  // Null keeps the dialog closed. A draft with empty texts and no factKey adds a fact, and one
  // with a factKey edits that fact.
  const [draft, setDraft] = useState<FactDraft | null>(null);
  const [edited, setEdited] = useState<CompanyFact | null>(null);
  // The fact waiting for a yes in the ConfirmDialog: its name for the title, and the mutation to
  // run. The act sits inside an object because a React state setter would call a bare function as
  // an updater.
  const [retiring, setRetiring] = useState<{ name: string; act: Act } | null>(null);
  const [isBusy, setBusy] = useState(false);

  const acts = utils.client.companyState;
  // Invalidates without an input, so it covers these queries for every workspace in the cache. The
  // promise settles after the active ones have been refetched, which perform relies on.
  const refresh = () =>
    Promise.all([utils.companyState.listFacts.invalidate(), utils.knowledge.listLearntFacts.invalidate()]);
  // Runs one act at a time. The busy flag is held until the refetch is over, so a second verdict
  // can't be given on a row that is about to disappear.
  const perform = (act: Act) => {
    // A click while an act is running is dropped, not queued.
    if (isBusy) return;
    setBusy(true);
    // toastError is the second argument of the first then, so it handles a failed act and the
    // chain goes on: the lists are refreshed either way. The retire dialog closes on success
    // alone, and after a failure it stays open for another try.
    void act()
      .then(() => setRetiring(null), toastError)
      .then(refresh)
      .finally(() => setBusy(false));
  };
  // Buttons for a row that waits for an answer. Both act on the first click, with no dialog
  // between.
  const verdict = (name: string, confirm: Act, reject: Act) => (
    <>
      <Button size="sm" aria-label={`Confirm ${name}`} onClick={() => perform(confirm)}>
        Confirm
      </Button>
      <Button size="sm" variant="quiet" aria-label={`Not true: ${name}`} onClick={() => perform(reject)}>
        Not true
      </Button>
    </>
  );
  // Buttons for a row that is already confirmed. Neither changes anything by itself: edit opens a
  // form, and retire stores the act for the ConfirmDialog.
  const upkeep = (name: string, edit: () => void, act: Act) => (
    <>
      <IconButton icon={Pencil} label={`Edit ${name}`} onClick={edit} />
      <IconButton icon={Archive} label={`Retire ${name}`} onClick={() => setRetiring({ name, act })} />
    </>
  );
  // Calling it with an id sends nothing yet, it returns the act. The same mutation serves "Not
  // true" on an unconfirmed entity and "Retire" on a confirmed one.
  const deprecate = (entityId: string) => () => acts.deprecate.mutate({ workspaceId, entityId });

  // The empty defaults cover loading and failure, so the groups below can map without checks and
  // simply draw nothing.
  const { about = [], proposed = [], entities = [] } = facts.data ?? {};
  const fromPapers = learnt.data ?? [];
  // Shared by both dialogs. Their saves don't pass through perform, so they refresh here and leave
  // isBusy alone.
  const host = { workspaceId, onSaved: () => void refresh() };
  // Entities are split by isConfirmed: unconfirmed ones follow the proposed facts under "To
  // confirm", the rest go under "Your work". Those are sorted by the raw type, not by its label,
  // and keep the server's order within a type.
  return (
    <>
      <div className="flex min-h-11 shrink-0 items-center gap-3 border-b border-line pr-2 pl-4 text-ui">
        <h2 className="shrink-0 font-semibold">Company facts</h2>
        <p className="flex-1 truncate text-ink-2">Agents rely on what you confirm here.</p>
        <Button variant="accent" size="sm" onClick={() => setDraft({ label: '', value: '' })}>
          <Plus /> Add a fact
        </Button>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {facts.isPending && <LoadingRows />}
        {facts.isError && <ErrorState text={facts.error.message} onRetry={() => void facts.refetch()} />}
        {facts.isSuccess && about.length + proposed.length + entities.length + fromPapers.length === 0 && (
          <EmptyState
            icon={BadgeCheck}
            title="No facts yet"
            text="Add your payment terms, hours or service area once, and no agent has to ask again. What Tavrin finds by itself waits here for you to confirm."
          />
        )}
        <Group
          title="To confirm"
          rows={[
            ...proposed.map(({ claimId, label, value, conflictsWith, quote }) => (
              <FactRow
                key={claimId}
                label={label}
                value={value}
                notes={[conflictsWith && `Replaces “${conflictsWith}”`, quote && `From: “${quote}”`]}
              >
                {verdict(
                  label,
                  () => acts.confirmAboutFact.mutate({ workspaceId, claimId }),
                  () => acts.rejectAboutFact.mutate({ workspaceId, claimId }),
                )}
              </FactRow>
            )),
            ...entities
              .filter(({ isConfirmed }) => !isConfirmed)
              .map(({ id, type, name, summary }) => (
                <FactRow key={id} label={typeLabel(type)} value={name} notes={[summary]}>
                  {verdict(name, () => acts.confirm.mutate({ workspaceId, entityId: id }), deprecate(id))}
                </FactRow>
              )),
          ]}
        />
        <Group
          title="About you"
          rows={about.map(({ factKey, label, value, inBriefing }) => (
            <FactRow
              key={factKey}
              label={label}
              value={value}
              notes={[
                inBriefing
                  ? null
                  : 'Left out of agents’ briefing, which is full. Shorten or retire other facts.',
              ]}
            >
              {upkeep(
                label,
                () => setDraft({ factKey, label, value }),
                () => acts.retireAboutFact.mutate({ workspaceId, factKey }),
              )}
            </FactRow>
          ))}
        />
        <Group
          title="Your work"
          rows={entities
            .filter(({ isConfirmed }) => isConfirmed)
            .toSorted((a, b) => a.type.localeCompare(b.type))
            .map((fact) => (
              <FactRow key={fact.id} label={typeLabel(fact.type)} value={fact.name} notes={[fact.summary]}>
                {upkeep(fact.name, () => setEdited(fact), deprecate(fact.id))}
              </FactRow>
            ))}
        />
        <Group
          title="From your papers"
          rows={fromPapers.map(({ claimId, statement, paper }) => (
            <FactRow key={claimId} label={paper.title} value={statement} notes={[]}>
              <Button
                size="sm"
                variant="quiet"
                aria-label={`Not true: ${statement}`}
                onClick={() =>
                  perform(() => utils.client.knowledge.removeLearntFact.mutate({ workspaceId, claimId }))
                }
              >
                Not true
              </Button>
            </FactRow>
          ))}
        />
      </div>
      <FactDialog draft={draft} onClose={() => setDraft(null)} {...host} />
      <EditFactDialog fact={edited} onClose={() => setEdited(null)} {...host} />
      {retiring && (
        <ConfirmDialog
          open
          onOpenChange={() => setRetiring(null)}
          title={`Retire “${retiring.name}”?`}
          description="It is marked as no longer true, and agents stop relying on it."
          confirmLabel="Retire fact"
          variant="danger"
          pending={isBusy}
          onConfirm={() => perform(retiring.act)}
        />
      )}
    </>
  );
}

/**
 * Draws no heading for an empty list, so callers pass their rows without checking. The count is
 * the array's length, so each element should be exactly one keyed row.
 */
function Group({ title, rows }: { title: string; rows: ReactNode[] }) {
  if (rows.length === 0) return null;
  return (
    <section aria-label={title}>
      <h3 className="border-b border-line px-4 pt-5 pb-2 text-title">
        {title}
        <span className="ml-2 text-small font-medium text-ink-3">{rows.length}</span>
      </h3>
      <ul>{rows}</ul>
    </section>
  );
}

interface FactRowProps {
  label: string;
  value: string;
  /**
   * Callers may leave null or an empty string in the list, since FactRow filters out both. The
   * text of a note is also its React key, so two notes in one row must differ.
   */
  notes: (string | null)[];
  children: ReactNode;
}

function FactRow({ label, value, notes, children }: FactRowProps) {
  return (
    <li className="flex items-start gap-4 border-b border-line py-1.5 pr-2 pl-4 wrap-anywhere">
      <span className="w-40 shrink-0 py-1.25 text-ui text-ink-2">{label}</span>
      <div className="min-w-0 flex-1 py-0.75 *:max-w-176">
        <p>{value}</p>
        {notes.filter(Boolean).map((note) => (
          <p key={note} className="text-ui text-ink-2">
            {note}
          </p>
        ))}
      </div>
      <div className="flex shrink-0 gap-1">{children}</div>
    </li>
  );
}
