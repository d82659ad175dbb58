/*
 * Draws the form that creates an automation or edits a stored one. The values shown are the stored
 * ones with the unsent edits laid over them, and each field writes only its own patch into those
 * edits. Saving checks the merged form, turns it into the shape the API takes and sends it as a
 * create or an update; both share one set of handlers, which refresh the list, navigate on and
 * then drop the edits.
 */
import { Link, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { AUTOMATIONS } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentEdits } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { ActionFields, ScheduleBuilder, WebhookAccess } from './automationFields.tsx';
import {
  automationOf,
  EVENTS,
  faultOf,
  formOf,
  HOOK_TYPES,
  type Automation,
  type AutomationForm,
} from './automationForm.ts';

const ACTIONS = {
  run_playbook: 'Run a workflow',
  create_task: 'Create a to-do',
  run_task: 'Work on its to-do',
};
const SECTION = 'grid grid-cols-2 items-start gap-4 border-t border-line p-4 first:border-t-0';

export function AutomationEditor({ workspaceId, stored }: { workspaceId: string; stored?: Automation }) {
  const navigate = useNavigate();
  const { hooks } = api.useUtils();
  // The edits are kept under the automation's id, so drafts of two automations do not mix; the
  // form for a new one uses `new`.
  const [edits, setEdits] = useUnsentEdits<AutomationForm>(`automation:${stored?.id ?? 'new'}`);
  const form = { ...formOf(stored), ...edits };
  // Builds on the latest edits and not on those of this render, so two patches in a row both
  // survive.
  const change = (patch: Partial<AutomationForm>) => setEdits((edited) => ({ ...edited, ...patch }));
  const forget = () => setEdits({});
  const handlers = {
    onMutate: fromHere,
    // `leadOn` is what `fromHere` returned when the mutation began; the query library hands it on
    // as the context.
    async onSuccess({ id, type }: Automation, _sent: unknown, leadOn: LeadOn) {
      // True for a new webhook and for an automation changed into one, which then opens on its own
      // page. Saving a stored webhook again leads back to the list.
      const isNewWebhook = type === 'webhook' && stored?.type !== type;
      // Must finish before the navigation: the screen looks the automation up in this list, and an
      // old list would make a new webhook look deleted.
      await hooks.list.invalidate();
      const isThere = leadOn('Automation saved', (replace) => {
        // Only now does a webhook have the address that the owner needs.
        void navigate(isNewWebhook ? `${AUTOMATIONS}/${id}` : AUTOMATIONS, { replace });
      });
      if (isThere) toast.success('Automation saved');
      // Comes last and only on success, so a failed save keeps what was typed.
      forget();
    },
    onError: toastError,
  };
  const create = api.hooks.create.useMutation(handlers);
  const update = api.hooks.update.useMutation(handlers);
  const isSaving = create.isPending || update.isPending;

  function save() {
    // The form can be submitted again from the keyboard while a request is under way, which would
    // create a second automation.
    if (isSaving) return;
    const fault = faultOf(form);
    const automation = { workspaceId, ...automationOf(form, stored) };
    if (fault) toast.error(fault);
    else if (stored) update.mutate({ id: stored.id, ...automation });
    else create.mutate(automation);
  }

  // Other kinds are made elsewhere, and can only be kept.
  const types = optionsOf(HOOK_TYPES).filter(({ value }) =>
    ['event', 'schedule', 'webhook', stored?.type].includes(value),
  );
  // `run_task` is offered only where the stored automation already has it, because the form has no
  // field for choosing the to-do.
  const actions = optionsOf(ACTIONS).filter(
    ({ value }) => value !== 'run_task' || value === stored?.action?.type,
  );
  // Keeps a stored event selectable when `EVENTS` does not list it, under its raw name. For a
  // listed event the later spread puts the readable words back.
  const events = stored?.triggerEvent ? { [stored.triggerEvent]: stored.triggerEvent, ...EVENTS } : EVENTS;
  return (
    <PageGroup title={stored ? 'Edit automation' : 'New automation'} className="max-w-176">
      <form
        noValidate
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          save();
        }}
      >
        <Sheet>
          <div className={SECTION}>
            <Field label="Name">
              <Input
                autoFocus={!stored}
                value={form.name}
                onChange={(event) => change({ name: event.target.value })}
              />
            </Field>
            <Switch
              label="Active"
              className="h-8 self-end"
              checked={form.active}
              onCheckedChange={(active) => change({ active })}
            />
          </div>
          <div className={SECTION}>
            <Field
              label="Starts"
              hint={
                form.type === 'webhook' &&
                stored?.type !== 'webhook' &&
                'Its address and secret appear once it is saved.'
              }
            >
              <Select options={types} value={form.type} onValueChange={(type) => change({ type })} />
            </Field>
            {form.type === 'event' && (
              <Field label="Trigger event">
                <Select
                  options={optionsOf(events)}
                  value={form.triggerEvent || null}
                  onValueChange={(triggerEvent) => change({ triggerEvent })}
                />
              </Field>
            )}
            {form.type === 'schedule' && (
              <ScheduleBuilder cron={form.cron} onChange={(cron) => change({ cron })} />
            )}
            {form.type === 'webhook' && stored?.type === 'webhook' && <WebhookAccess id={stored.id} />}
          </div>
          <div className={SECTION}>
            <Field label="Action">
              <Select
                options={actions}
                value={form.actionType}
                onValueChange={(actionType) => change({ actionType })}
              />
            </Field>
            <ActionFields workspaceId={workspaceId} form={form} onChange={change} />
          </div>
        </Sheet>
        <div className="mt-4 flex gap-2">
          <Button type="submit" variant="accent" pending={isSaving}>
            Save automation
          </Button>
          <Link to={AUTOMATIONS} onClick={forget} className={buttonStyles({ variant: 'quiet' })}>
            Cancel
          </Link>
        </div>
      </form>
    </PageGroup>
  );
}
