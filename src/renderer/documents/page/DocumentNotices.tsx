/*
 * Tells the owner what affects the document: unsaved work that is in trouble, and where the text
 * came from. `SaveNotice` reads the session and shows at most one notice, the most pressing first,
 * with a button that calls back to save. `DocumentOrigins` reads the stored row and leaves out the
 * facts it lacks; a run id there leads to a query for the run that wrote the document.
 */
import { useState } from 'react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { discardDraft } from '../session/artifactSessionStore.ts';
import type { ArtifactSession } from '../session/sessions.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { editorKindOf, formatDate, warningLine } from './documentFacts.ts';
import { LifecycleProgressBar } from './LifecycleProgressBar.tsx';
import { Notice } from './Notice.tsx';

/** Whatever stands between the owner's draft and the stored document. */
export function SaveNotice({ session, onSave }: { session: ArtifactSession; onSave: () => void }) {
  const { id, status, error, draft, draftAtRisk } = session;
  // The selector reduces the tabs to one boolean, so the notice renders again when that answer
  // changes and not at each change of a tab.
  const isAgentActive = useWorkbenchTabs(({ tabs }) => tabs.some((tab) => tab.id === id && tab.agentActive));
  const [isAsking, setIsAsking] = useState(false);
  // Without a draft there is nothing to lose, so an error or a foreign change goes unmentioned
  // here.
  if (draft.kind === 'none') return null;

  const saveButton = (label: string) => (
    <Button size="sm" disabled={isAgentActive} onClick={onSave}>
      {label}
    </Button>
  );
  // Tested before the status, because a draft held in this window alone would be lost with it,
  // whatever else has happened.
  if (draftAtRisk) {
    return (
      <Notice tone="failed" actions={saveButton('Save now')}>
        Your latest changes could not be stored and are only in this window. Keep it open until they are
        saved.
      </Notice>
    );
  }
  // Outside the two conflict states a notice appears just for an error; a plain unsaved draft
  // shows nothing.
  if (status !== 'external_changed' && status !== 'agent_editing') {
    return (
      error && (
        <Notice tone="failed" actions={saveButton('Try again')}>
          Not saved, but your changes are kept. {error.message}
        </Notice>
      )
    );
  }
  // Colour and text follow the open tabs, not `status`: with `agent_editing` but no active agent
  // tab, the owner reads that the document was changed. While the agent is active, `saveButton` is
  // disabled.
  return (
    <Notice
      tone={isAgentActive ? 'running' : 'needs'}
      actions={
        <>
          {saveButton('Keep my version')}
          <Button size="sm" onClick={() => setIsAsking(true)}>
            Reload
          </Button>
          <ConfirmDialog
            open={isAsking}
            onOpenChange={setIsAsking}
            title="Reload the stored version?"
            description="The changes that you have not saved are replaced by the version that was written meanwhile."
            confirmLabel="Replace my changes"
            variant="danger"
            onConfirm={() => {
              // The dialog is controlled by `isAsking`, so confirming has to close it here before
              // the draft is dropped.
              setIsAsking(false);
              void discardDraft(id);
            }}
          />
        </>
      }
    >
      {isAgentActive
        ? 'An agent is editing this document. Your changes are kept, and you can save when it has finished.'
        : 'This document was changed while you were editing. You see your version. Saving it replaces the other, which stays under More, Versions.'}
    </Notice>
  );
}

/** How far the document has come, where it came from, and what in it could not be verified. */
export function DocumentOrigins({ artifact }: { artifact: ArtifactRow }) {
  const { lifecycle, spec, createdByRunId, changedSources = [] } = artifact;
  // A warning for which `warningLine` has no text becomes an empty array, which `flatMap` removes.
  const warnings = (artifact.warnings ?? []).flatMap((warning) => warningLine(warning) ?? []);
  // `message` is checked because it need not be a string: `{ kind: 'docx_import_x', message:
  // 'Lost' }` gives "Lost", and the same kind without a message gives nothing.
  const importNotes = (artifact.warnings ?? []).flatMap(({ kind, message }) =>
    kind.startsWith('docx_import') && typeof message === 'string' ? [message] : [],
  );
  const citations = editorKindOf(artifact) === 'file' ? [] : (artifact.citations ?? []);
  const row = 'shrink-0 border-b border-line px-4 py-2 text-ui';
  const list = 'grid max-h-40 gap-1 overflow-auto wrap-anywhere';
  // The first row needs a lifecycle or a run id. Audience, tone and length appear just with a
  // lifecycle, and empty parts are filtered out so that no stray dot is left between them. The
  // lists take a `tabIndex` because they scroll, and a keyboard must be able to reach them.
  return (
    <>
      {(lifecycle ?? createdByRunId) && (
        <div className={`${row} flex flex-wrap items-center justify-between gap-x-4 gap-y-1`}>
          {lifecycle && <LifecycleProgressBar current={lifecycle} />}
          {lifecycle && spec && (
            <p className="min-w-0 truncate text-small text-ink-2">
              {[spec.audience, spec.tone, spec.estimatedLength].filter(Boolean).join(' · ')}
            </p>
          )}
          {createdByRunId && <ArtifactRunProvenance runId={createdByRunId} />}
        </div>
      )}
      {changedSources.length > 0 && (
        <p className={`${row} bg-needs-tint wrap-anywhere`}>
          {new Intl.ListFormat('en').format(changedSources.map((name) => `“${name}”`))} changed after this was
          written. Check the figures.
        </p>
      )}
      {importNotes.length > 0 && (
        <Disclosure label={`Not as in the Word file (${importNotes.length})`} className={row}>
          <ul tabIndex={0} className={list}>
            {importNotes.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        </Disclosure>
      )}
      {warnings.length > 0 && (
        <Disclosure label={`Verification warnings (${warnings.length})`} className={`${row} bg-needs-tint`}>
          <ul tabIndex={0} className={list}>
            {[...new Set(warnings)].map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        </Disclosure>
      )}
      {citations.length > 0 && (
        <Disclosure label={`Citations (${citations.length})`} className={row}>
          <ul tabIndex={0} className={list}>
            {citations.map(({ index, metric, tool, query }) => (
              <li key={index}>
                [{index}] {metric} <span className="text-ink-2">{query ? `${tool}: ${query}` : tool}</span>
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </>
  );
}

function ArtifactRunProvenance({ runId }: { runId: string }) {
  const { data: run } = api.runs.getById.useQuery({ id: runId });
  // It keeps its line while it is read.
  if (!run) return <span className="h-5" />;
  // A run without a playbook has no address to link to here, so it is named by its agent in plain
  // text.
  if (!run.playbookId)
    return (
      <span className="text-small text-ink-2">
        Written by {run.agentName || 'an agent'} on {formatDate(run.startTime)}
      </span>
    );
  // Both ids are encoded so that characters with a meaning in an address do no harm: playbook
  // `a/b` and run `7` give `/playbooks/a%2Fb?runId=7`.
  const address = `/playbooks/${encodeURIComponent(run.playbookId)}?runId=${encodeURIComponent(runId)}`;
  return (
    <Link to={address} className="text-small text-accent-ink underline">
      {run.playbookName} run on {formatDate(run.startTime)}
    </Link>
  );
}
