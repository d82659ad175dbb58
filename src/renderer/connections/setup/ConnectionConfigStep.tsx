/*
 * Renders the form that adds or edits one connection and carries its setup through. Typed input is
 * held as partial edits laid over starting values, so an untouched part falls back to the edited
 * connection or to the entry. A submit passes `problem` first, then `connect` picks the way in:
 * save, install, sign in, or sign in with the owner's own client. Both test the special cases in
 * the same order, custom server first and own client second, and have to stay in step. A setup can
 * end after the form has gone, so what follows it depends on the form's ref.
 */
import { useEffect, useRef, useState, type SubmitEvent } from 'react';
import { toast } from 'sonner';
import { useUnsentEdits } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { Connection } from '#shared/schemas/connection.ts';
import {
  customServerProblem,
  isCustom,
  toCustomConfig,
  toCustomServer,
  type CustomServer,
  type FormProblem,
} from './customServer.ts';
import { ConfigFieldInput, CustomServerFields, FormProblemContext, KEPT } from './fields.tsx';
import {
  buildFieldPayload,
  fieldsOf,
  firstMissingRequiredField,
  initialFieldValues,
  type FieldValues,
} from './fieldValues.ts';
import { comparePermissions, PermissionConsentPanel } from './PermissionConsentPanel.tsx';
import { DeviceCodeNotice, OwnClientFields, SetupGuide, type OwnClient } from './signInParts.tsx';
import { canSignIn, useConnectionSetup } from './useConnectionSetup.ts';

/**
 * Its presence turns the form from adding to editing: stored credentials stay hidden, and only
 * credentials that were changed are sent.
 */
export interface Editing {
  connection: Connection;
  /** Its settings. */
  values: Record<string, string>;
  /** Its credentials that have a value. */
  storedKeys: string[];
  /** The OAuth client of its last sign-in. */
  clientId: string | null;
}

interface ConnectionConfigStepProps {
  template: CatalogEntry;
  editing?: Editing;
  /** Installs the entry under its own name, without asking for one. */
  unnamed?: boolean;
  /** The connection is up. */
  onDone: () => void;
  onCancel: () => void;
  /** Leaves the form for the chat. */
  onAskAI?: (question: string) => void;
}

/** What the owner has typed into it. */
interface SetupForm {
  name: string;
  /**
   * Only what was typed. The starting values are laid beneath it on each render.
   */
  values: FieldValues;
  server: CustomServer;
  client: OwnClient;
  /**
   * Unset until the owner touches the checkbox; `needsClient` decides until then.
   */
  bringsClient: boolean;
}

const howToConnect = ({ name }: CatalogEntry) =>
  `How do I connect ${name} to Tavrin? Walk me through the setup step by step, including any prerequisites like app installation, workspace configuration, or API key creation.`;

/** The form that sets one entry up, in whichever way the entry allows. */
export function ConnectionConfigStep({
  template,
  editing,
  unnamed,
  onDone,
  onCancel,
  onAskAI,
}: ConnectionConfigStepProps) {
  // A sign-in outlasts its form, and must not close what the owner has opened since.
  const form = useRef<HTMLFormElement>(null);
  const [failure, setFailure] = useState('');
  // The ref is null once the form has unmounted. A reason put into `failure` would then be shown
  // nowhere, so it becomes a toast.
  const setup = useConnectionSetup((reason) => (form.current ? setFailure(reason) : toast.error(reason)));
  const connection = editing?.connection;
  const storedKeys = editing?.storedKeys ?? [];
  // Stored credentials get no starting value. They stay undefined until typed into, and
  // `buildFieldPayload` skips what is undefined.
  const fields = fieldsOf(template).filter(({ key }) => !storedKeys.includes(key));
  const previousPermissions = isRecord(connection?.grantedPermissions)
    ? connection.grantedPermissions
    : undefined;
  const { requested, hasChanged } = comparePermissions(template.permissions, previousPermissions);

  // Some services show a secret only once, and Escape closes the form.
  const [edits, setEdits] = useUnsentEdits<SetupForm>(`connection:${connection?.id ?? template.id}`, false);
  // Merges one level deep only: whoever changes `values` has to spread the earlier ones in, or
  // they are lost.
  const change = (changed: Partial<SetupForm>) => setEdits((known) => ({ ...known, ...changed }));
  // Computed once and then fixed, as `connect` compares against it to find what changed. A form
  // for another entry therefore has to be mounted anew.
  const [initial] = useState(() => initialFieldValues(fields, editing?.values));
  const [storedServer] = useState(() => toCustomServer(template, connection?.config));
  // Nothing to grant, or the same grants as last time, needs no new consent. With `network`
  // granted before and still requested this starts true; if `exec` has joined or left since, it
  // starts false.
  const [consented, setConsented] = useState(
    requested.length === 0 || (!!previousPermissions && !hasChanged),
  );
  // No other way in is left: the entry uses OAuth, offers no sign-in of its own, and no earlier
  // client is known. The checkbox is hidden then, since there is nothing to choose.
  const needsClient = Boolean(template.oauth) && !canSignIn(template) && !editing?.clientId;
  // These defaults replace undefined only. A name that the owner has cleared stays an empty
  // string, and `problem` refuses it.
  const {
    name = connection?.name ?? template.name,
    server = storedServer,
    client = { clientId: '', clientSecret: '' },
    bringsClient = needsClient,
  } = edits;
  const values = { ...initial, ...edits.values };
  // An edit without an own client is saved, even where adding the same entry would sign in.
  const signsIn = bringsClient || (!editing && canSignIn(template));

  const [refusal, setRefusal] = useState<FormProblem>();
  // Waits for the render that marks the field as invalid, since there is nothing to find before
  // it. Each refusal is a new object, so a second one for the same field moves the focus again.
  useEffect(() => {
    if (refusal) form.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
  }, [refusal]);

  // Returns the first problem only. The cases stand in the order of `connect`, so that what is
  // checked is what gets sent.
  function problem(): FormProblem | undefined {
    if (!name.trim()) return { key: 'name', text: 'Name is required' };
    if (isCustom(template)) return customServerProblem(server);
    if (bringsClient) {
      const hasId = client.clientId.trim() !== '';
      if (template.isPublicClient)
        return hasId ? undefined : { key: 'clientId', text: 'Client ID is required' };
      if (hasId && client.clientSecret.trim()) return undefined;
      // Points at the first of the two that is blank: no ID gives `clientId`, an ID without a
      // secret gives `clientSecret`.
      const key = hasId ? 'clientSecret' : 'clientId';
      return { key, text: 'Client ID and Client Secret are required' };
    }
    // A stored credential counts as filled, though its input is empty.
    const missing = firstMissingRequiredField(template, values, storedKeys);
    return missing && { key: missing.key, text: `${missing.label} is required` };
  }

  // Resolves to whether the setup succeeded; on false, `submit` leaves the edits in place for
  // another try.
  function connect(): Promise<boolean> {
    const target = { entry: template, name: name.trim(), connection };
    // The earlier configuration goes along because the form doesn't show all of it, such as which
    // arguments contain spaces.
    if (isCustom(template)) return setup.save(target, { config: toCustomConfig(server, connection?.config) });
    if (bringsClient) {
      const { clientId, clientSecret } = client;
      return setup.signInWithClient(target, { clientId: clientId.trim(), clientSecret: clientSecret.trim() });
    }
    // A key without a starting value is compared with an empty string. A stored key that was typed
    // into and cleared again thus counts as unchanged, and its stored value is kept.
    const changed = Object.keys(values).filter((key) => values[key] !== (initial[key] ?? ''));
    // When adding, the set is left out and no value is held back for being untouched.
    const credentials = buildFieldPayload(template, values, editing && new Set(changed));
    if (signsIn) return setup.signIn(target, credentials);
    return unnamed ? setup.install(template, credentials) : setup.save(target, { credentials });
  }

  // Runs for the consent panel's button as well as for the form's own, since both are of type
  // submit.
  async function submit(event: SubmitEvent) {
    event.preventDefault();
    // Enter in a field can submit again while a setup is under way; this keeps a second one from
    // starting.
    if (setup.isPending) return;
    // Stands before the check, so consent holds even if a field is refused. The panel's button
    // then gives way to the form's own.
    setConsented(true);
    setFailure('');
    const found = problem();
    setRefusal(found);
    if (found) {
      if (!found.key) toast.error(found.text);
    } else if (await connect()) {
      // Comes before the look at the ref, so the edits are dropped after a success even if the
      // form was closed meanwhile.
      setEdits({});
      if (form.current) onDone();
    }
  }

  // Goes through the entry's own lists, not `fields`, so stored credentials still get an input,
  // with a placeholder in place of their value.
  const inputs = (list: CatalogEntry['configFields'], secret: boolean) =>
    list?.map((field) => (
      <ConfigFieldInput
        key={field.key}
        field={storedKeys.includes(field.key) ? { ...field, placeholder: KEPT } : field}
        secret={secret}
        value={values[field.key]}
        onChange={(value) => change({ values: { ...edits.values, [field.key]: value } })}
      />
    ));
  const addLabel = unnamed ? 'Install' : 'Connect';

  return (
    <form
      ref={form}
      className="grid gap-4"
      onChange={() => setRefusal(undefined)}
      onSubmit={(event) => void submit(event)}
    >
      <FormProblemContext value={refusal}>
        {!unnamed && (
          <ConfigFieldInput
            field={{ key: 'name', label: 'Name' }}
            value={name}
            onChange={(typed) => change({ name: typed })}
          />
        )}
        {isCustom(template) && (
          <CustomServerFields
            server={server}
            onChange={(changed) => change({ server: changed })}
            hasHeaders={connection?.config.transport !== 'remote'}
          />
        )}
        {!template.oauth && !editing && <SetupGuide entryId={template.id} />}
        {inputs(template.credentialFields, true)}
        {inputs(template.configFields, false)}
        {template.oauth && !needsClient && (
          <Checkbox
            label={editing?.clientId ? 'Sign in with another OAuth client' : 'Use my own OAuth client'}
            checked={bringsClient}
            onCheckedChange={(checked) => change({ bringsClient: checked })}
          />
        )}
        {bringsClient && (
          <OwnClientFields entry={template} client={client} onChange={(typed) => change({ client: typed })} />
        )}
      </FormProblemContext>
      <PermissionConsentPanel
        permissions={template.permissions}
        trust={template.trust}
        previousPermissions={previousPermissions}
        consented={consented}
      />
      {failure && (
        <p role="alert" className="text-ui wrap-anywhere text-failed-ink">
          {failure}
        </p>
      )}
      {setup.deviceCode && <DeviceCodeNotice code={setup.deviceCode} />}
      <div className="flex flex-wrap items-center gap-2">
        {/* Until then the form goes on by the button that grants them. */}
        {consented && (
          <Button type="submit" variant="accent" pending={setup.isPending}>
            {signsIn ? 'Sign in' : editing ? 'Save' : addLabel}
          </Button>
        )}
        <Button
          variant="quiet"
          onClick={() => {
            // A setup that goes on in the background may still fail, so its edits are kept; a
            // plain cancel discards them.
            if (!setup.isPending) setEdits({});
            onCancel();
          }}
        >
          {setup.isPending ? 'Continue in the background' : 'Cancel'}
        </Button>
        {onAskAI && !isCustom(template) && !setup.isPending && (
          <Button variant="quiet" onClick={() => onAskAI(howToConnect(template))}>
            Ask how to connect
          </Button>
        )}
        <span role="status" className="text-small text-ink-2">
          {setup.isPending && signsIn && !setup.deviceCode && 'Finish signing in in your browser.'}
        </span>
      </div>
    </form>
  );
}
