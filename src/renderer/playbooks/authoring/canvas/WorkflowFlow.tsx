/*
 * Joins the canvas, the inspector, the graph editor and the question about unsaved changes, and
 * decides which of them may act. A wish to select another step goes through select, which moves at
 * once or, with unsaved edits, leaves the wish in pending until the dialog is answered. Changes to
 * the graph go through openEditor or the toolbar, and both are barred for as long as refusal has a
 * text. A promoted session shows only a diagram of the steps.
 */
import { Workflow } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { isWorkflowDraftDirty, useSetupDrafts } from '../inspector/setupDrafts.ts';
import { WorkflowInspector } from '../inspector/WorkflowInspector.tsx';
import type { WorkflowFlowProps } from '../stepTrack.ts';
import { WorkflowCanvasToolbar } from './controls.tsx';
import { StepDiagram } from './StepDiagram.tsx';
import { useWorkflowCanvasState } from './useWorkflowCanvasState.ts';
import { isWorkStep, WorkflowCanvas } from './WorkflowCanvas.tsx';
import { WorkflowGraphEditor, type EditorRequest } from './WorkflowGraphEditor.tsx';

/** The canvas with its inspector. It keeps what both need: the selection, and edits that are not saved. */
export function WorkflowFlow(props: WorkflowFlowProps) {
  const { workspaceId, authoringSessionId, planSteps: steps, track, editRequest } = props;
  const session = { workspaceId, authoringSessionId };
  const store = useSetupDrafts(session);
  // A draft that is being saved counts as unsaved too, since the save may still fail.
  const unsaved = [...store.drafts].filter(([, each]) => isWorkflowDraftDirty(each) || each.saving);
  const state = useWorkflowCanvasState(unsaved[0]?.[0] ?? null);
  const { selectedKey, setSelectedKey, setInspectorTab } = state;
  const { data: graph, error: graphError } = api.authoring.getWorkflowGraph.useQuery(session);
  const pane = useRef<HTMLDivElement>(null);
  const [editor, setEditor] = useState<EditorRequest>();
  const [announcement, announce] = useState('');
  /** Where the owner wanted to go while edits were unsaved; null closes the inspector. */
  const [pending, setPending] = useState<{ key: string | null }>();

  const selected = steps.find(({ key }) => key === selectedKey);
  const draft = store.drafts.get(selectedKey ?? '');
  // Needs a step that is still in the plan: edits to one that has left cannot be saved and must
  // not hold the owner back, so they appear as orphans instead.
  const hasEdits = selected && (isWorkflowDraftDirty(draft) || draft?.saving);
  const orphans = unsaved.filter(([key]) => !steps.some((step) => step.key === key));

  // Unsaved edits come first, even with an editable graph. After that the graph's own reason is
  // given, then the query's error, then the loading text.
  function whyNotEditable(): string | undefined {
    if (unsaved.length > 0) return 'Save or discard configuration changes before editing the workflow.';
    return graph?.editable ? undefined : (graph?.reason ?? graphError?.message ?? 'The workflow is loading.');
  }
  const refusal = whyNotEditable();

  // The fixed toast id makes a repeated refusal replace the last one instead of stacking. The
  // graph goes into the request, so later refetches do not alter what the editor works against.
  function openEditor(kind: 'connection', targetId: string, sourceId?: string, toField?: string) {
    if (refusal) toast(refusal, { id: 'workflow-not-editable' });
    else if (graph) setEditor({ kind, targetId, sourceId, toField, graph });
  }

  /** Two frames later: by then a dialog has closed and the inspector is drawn. */
  function handOverFocus(toKey: string | null) {
    // The first selector that finds an element wins. selectedKey is still the step being left
    // here, because a new selection shows only in the next render. CSS.escape keeps a key with
    // quotes from breaking the selector.
    const selectors = [
      ...(toKey ? ['[aria-label="Close step inspector"]'] : []),
      `.react-flow__node[data-id="${CSS.escape(selectedKey ?? '')}"]`,
      '[data-orphaned-draft]',
      'button',
    ];
    const focus = () =>
      selectors
        .map((selector) => pane.current?.querySelector<HTMLElement>(selector))
        .find(Boolean)
        ?.focus({ preventScroll: true });
    requestAnimationFrame(() => requestAnimationFrame(focus));
  }

  function select(key: string | null) {
    if (key === selectedKey) return;
    if (hasEdits) {
      setInspectorTab('setup');
      setPending({ key });
    } else setSelectedKey(key);
  }

  function close() {
    select(null);
    // With unsaved edits the question has just opened, and focus must stay with it.
    if (!hasEdits) handOverFocus(null);
  }

  // Used once the edits are saved or discarded, which is why it sets the selection directly and
  // does not ask through select again.
  function goOn(key: string | null) {
    setPending(undefined);
    setSelectedKey(key);
    handOverFocus(key);
  }

  const [servedRequest, setServedRequest] = useState<typeof editRequest>(null);
  // Runs during render, so the request must be marked as served, or React would render without
  // end. Requests are compared as objects: a new one for the same step is served again.
  if (editRequest && editRequest !== servedRequest) {
    setServedRequest(editRequest);
    setInspectorTab('setup');
    select(editRequest.stepKey);
  }

  // Stands after the hooks, which React needs to run in the same order on each render.
  if (track.sessionPromoted) {
    return (
      <div className="flex size-full flex-col">
        <StepDiagram steps={steps} />
      </div>
    );
  }
  // The key on the inspector gives each selected step a fresh one. For a gate that guards b,
  // editing connections opens on b, as the gate itself is not a work step.
  return (
    <div ref={pane} className="@container relative flex size-full min-h-0">
      <div className="flex min-w-0 flex-1 flex-col">
        <WorkflowCanvasToolbar
          {...props}
          onAdd={() => graph && setEditor({ kind: 'step', afterId: selectedKey, graph })}
          addDisabled={Boolean(refusal)}
          addReason={refusal}
        />
        {orphans.map(([key, { label, values }]) => (
          <div
            key={key}
            data-orphaned-draft
            role="status"
            tabIndex={-1}
            className="grid justify-items-start gap-1.5 bg-needs-tint px-3 py-2 text-ui"
          >
            <p className="text-needs-ink">
              “{label}” has left the plan, so your edits to it cannot be saved.
            </p>
            {typeof values.goal === 'string' && (
              <p className="max-h-24 overflow-auto wrap-anywhere">{values.goal}</p>
            )}
            <Button size="sm" onClick={() => store.discard(key)}>
              Discard edits
            </Button>
          </div>
        ))}
        {steps.length > 0 ? (
          <WorkflowCanvas {...{ steps, graph, state, openEditor, announce }} onSelect={select} />
        ) : (
          <EmptyState
            icon={Workflow}
            title="No steps yet"
            text="The steps appear here once the planner has drafted them."
            className="flex-1 content-center bg-well"
          />
        )}
        <p role="status" className="sr-only">
          {announcement}
        </p>
      </div>
      {selected && (
        <WorkflowInspector
          key={selected.key}
          {...{ steps, track, state, store }}
          step={selected}
          onClose={close}
          onAsk={() => props.onAskAboutStep(selected)}
          onPlan={() => props.onOpenInPlan(selected.key)}
          onEditConnections={
            isWorkStep(graph, selected.detail?.approvalTarget ?? selected.key)
              ? () => openEditor('connection', selected.detail?.approvalTarget ?? selected.key)
              : undefined
          }
        />
      )}
      {editor && (
        <WorkflowGraphEditor
          {...{ session, steps }}
          request={editor}
          onClose={() => setEditor(undefined)}
          onSaved={(message) => {
            setEditor(undefined);
            toast(message);
          }}
        />
      )}
      {pending && selected && (
        <Dialog
          open
          onOpenChange={() => setPending(undefined)}
          title="Save your changes first?"
          description={`“${selected.label}” has changes that are not saved.`}
          actions={
            <>
              <Button
                variant="accent"
                pending={draft?.saving}
                // A failure is shown in the form, which the question would cover.
                onClick={() =>
                  void store
                    .save(selected.key)
                    .then((isSaved) => (isSaved ? goOn(pending.key) : setPending(undefined)))
                }
              >
                Save changes
              </Button>
              <Button
                disabled={draft?.saving}
                onClick={() => {
                  // Without the discard the edits would stay in the store and go on barring
                  // changes to the workflow.
                  store.discard(selected.key);
                  goOn(pending.key);
                }}
              >
                Discard changes
              </Button>
              <Button variant="quiet" onClick={() => setPending(undefined)}>
                Keep editing
              </Button>
            </>
          }
        />
      )}
    </div>
  );
}
