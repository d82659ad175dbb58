/*
 * Collects a goal and an optional name, and turns them into a new draft. The goal comes from the
 * address or from text kept since an earlier visit, and the form can also submit itself on
 * mounting. Every way of submitting meets in one function, whose guard lets a single request
 * through until that request fails. On success the kept text is cleared and the draft's placement
 * stored before the owner is led to the draft.
 */
import { Unplug } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Link, useNavigate, useSearchParams } from 'react-router';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { ApprovalPolicySchema } from '#shared/schemas/approvalPolicy.ts';
import { BackLink } from '../../PlaybooksLayout.tsx';
import { CONNECTIONS_SETTINGS } from '../cards/draftCards.tsx';
import { CardActions, StopCard } from '../cards/StopCard.tsx';
import { draftPath, placementIn, rememberPlacement } from '../draftPlacement.ts';

function prefillIn(query: URLSearchParams) {
  const cron = query.get('prefillCron');
  // The cron expression decides: without it the other two prefill parameters are ignored, and no
  // trigger is sent.
  if (!cron) return undefined;
  // A policy that is missing or unknown becomes `interactive` instead of throwing.
  const approvalPolicy = ApprovalPolicySchema.catch('interactive').parse(query.get('prefillApprovalPolicy'));
  return { cron, destination: query.get('prefillDestination') ?? '', approvalPolicy };
}

/** Asks for the goal, which another screen may have put into the address. */
export function StartForm({ workspaceId }: { workspaceId: string }) {
  const navigate = useNavigate();
  const { chat, agents } = api.useUtils();
  const [query] = useSearchParams();
  // Both states are created on every render, as hooks must be, and one pair is picked below. A
  // goal from the address stays in plain state, so editing it doesn't overwrite the unsent text
  // that the owner left here earlier.
  const given = useState(query.get('goal') ?? '');
  const [typed, setTyped, forgetSent] = useUnsentText('workflow goal');
  const [goal, setGoal] = query.has('goal') ? given : [typed, setTyped];
  // Unlike a typed goal, the name is held in plain state and is lost when the form is left.
  const [name, setName] = useState('');
  // Enter and a click can both come before the button is drawn again.
  const hasStarted = useRef(false);
  const placement = placementIn(query);

  const start = api.authoring.start.useMutation({
    onMutate: fromHere,
    // The third argument is what `onMutate` returned, here the function from `fromHere`. The
    // placement is stored under the new id first, since the draft's later save looks it up by that
    // id.
    onSuccess({ authoringSessionId }, { goal: sent }, leadOn) {
      forgetSent(sent);
      rememberPlacement(authoringSessionId, placement);
      for (const list of [chat.listSessions, agents.list]) void list.invalidate();
      leadOn('The steps of your workflow are being drafted', (isThere) => {
        // When the owner is still here, the draft replaces the form in the history, so Back
        // doesn't lead to a form that has been sent.
        void navigate(draftPath(authoringSessionId), { replace: isThere });
      });
    },
    // Frees the guard for another try. Without this, every later press would return early and the
    // form would be stuck after one failure.
    onError: () => void (hasStarted.current = false),
  });
  function submit(): void {
    // Enter in the goal field gets here even while the button is disabled, so a blank goal has to
    // be refused here as well.
    if (!goal.trim() || hasStarted.current) return;
    hasStarted.current = true;
    start.mutate({
      workspaceId,
      createdBy: 'user',
      goal: goal.trim(),
      playbookDisplayTitle: name.trim() || undefined,
      prefillTrigger: prefillIn(query),
    });
  }

  // The owner has already pressed a button to get here.
  const startAtOnce = useEffectEvent(() => query.get('start') === '1' && submit());
  // The empty list makes this run on mounting only, not on each change of the goal. The effect
  // event still reads current values. With `start=1` but a blank goal, `submit` returns without
  // sending.
  useEffect(() => void startAtOnce(), []);

  return (
    <Page measure="question" strip={<BackLink to="/playbooks">Workflows</BackLink>}>
      <PageHeading
        title="New workflow"
        subtitle="Describe what you want to automate. The planner will draft steps, and you can test them one at a time before you save the workflow."
      />
      <EmptyConnectionsNudgeBanner />
      <Sheet className="p-5">
        <form
          className="grid gap-4"
          onSubmit={(event) => {
            // Otherwise the browser would submit the form itself and load the page anew.
            event.preventDefault();
            submit();
          }}
        >
          <Field
            label="Short name (optional)"
            hint="Used in the header and as the saved workflow name. Leave blank to infer from your goal."
          >
            <Input
              placeholder="e.g. Daily competitor digest"
              value={name}
              onChange={(event) => setName(event.target.value)}
            />
          </Field>
          <Field label="Goal">
            <TextArea
              autoFocus
              rows={3}
              placeholder="e.g. Send me a daily digest of new LinkedIn posts from competitors"
              value={goal}
              onChange={(event) => setGoal(event.target.value)}
              onKeyDown={(event) => {
                // Shift with Enter stays a line break. While an input method is composing, Enter
                // confirms the characters and must not send a half-written goal.
                if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
                // Keeps the Enter that submits from also adding a line break to the goal.
                event.preventDefault();
                submit();
              }}
            />
          </Field>
          <div className="flex gap-2">
            <Button type="submit" variant="accent" disabled={!goal.trim()} pending={start.isPending}>
              {start.isPending ? 'Starting…' : 'Draft the steps'}
            </Button>
            <Link to="/playbooks" className={buttonStyles({ variant: 'quiet' })}>
              Cancel
            </Link>
          </div>
          {start.error && (
            <p role="alert" className="text-ui text-failed-ink">
              {start.error.message}
            </p>
          )}
        </form>
      </Sheet>
    </Page>
  );
}

function EmptyConnectionsNudgeBanner() {
  const { data: connections } = api.connections.list.useQuery();
  // Compares with zero on purpose: while the list is loading, or if it could not be loaded, the
  // length is undefined and the banner stays away. It appears only once the list is known to be
  // empty.
  if (connections?.length !== 0) return null;
  return (
    <div className="mb-3 text-ui">
      <StopCard icon={Unplug} title="No tools connected" tone="needs">
        <p>
          Setup will work, but your workflow will rely on web fetch and code execution. Connecting your tools
          will give the planner more options.
        </p>
        <CardActions>
          <Link to={CONNECTIONS_SETTINGS} className={buttonStyles({ size: 'sm' })}>
            Connect tools
          </Link>
        </CardActions>
      </StopCard>
    </div>
  );
}
