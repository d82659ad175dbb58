/*
 * Lets the owner report a workspace's usage to an organization and, once that is on, add the usage
 * of coding agents. Switching on only opens a dialog, and the mutation is sent when the dialog is
 * confirmed; switching off is sent at once. The switches follow the status read from the api, so
 * they do not move before a change has been stored and read back. The second setting gets its
 * organization from the first, and only while reporting is on and the offer includes coding
 * agents.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { countOf } from '#shared/countOf.ts';

/** Nothing is reported before the owner has read what leaves and has agreed. */
export function OrgArmReportingSetting() {
  const workspaceId = useActiveProjectId();
  const { orgArm } = api.useUtils();
  const { data: offer } = api.orgArm.availability.useQuery();
  const { data: status } = api.orgArm.status.useQuery({ workspaceId });
  const [isAsking, setAsking] = useState(false);
  // Shared by both mutations and run after success and failure alike. The dialog closes either
  // way, so an error shows in the row and not behind the dialog. Returning the invalidation keeps
  // the mutation pending until the orgArm queries in use have been read again.
  const done = {
    onSettled: () => {
      setAsking(false);
      return orgArm.invalidate();
    },
  };
  const enroll = api.orgArm.enroll.useMutation(done);
  const disconnect = api.orgArm.disconnect.useMutation(done);
  // Null also while the offer is loading, which keeps the switch from being turned on too early.
  const org = offer?.enabled ? offer.org : null;
  const isOn = status?.enabled ?? false;
  // The source this workspace already reports through, if the offer lists it as enabled or
  // disconnected. Its id goes along with the enrollment as the one to replace; without a match
  // that field stays undefined.
  const replaced = offer?.sources.find(
    ({ sourceId, state }) => sourceId === status?.sourceId && ['enabled', 'disconnected'].includes(state),
  );
  // A stopped report is named first, as it matters more than the organization. The second sentence
  // waits for the offer, so nothing is said about the account while it loads.
  const scope = status?.paused
    ? 'Reporting has stopped. Connect it again to go on.'
    : offer && !org
      ? 'Your account belongs to no organization that takes reports.'
      : undefined;
  // Reporting that is on can be switched off even when no organization is offered any more. The
  // feedback belongs to whichever mutation was sent last: submittedAt is 0 until the first use, so
  // after an enrollment alone enroll is chosen, and a later disconnect takes over.
  return (
    <>
      <SettingRow
        id="org-reporting"
        label="Organization reporting"
        description="Share this workspace’s daily agent usage with your organization."
        scope={scope}
      >
        <Switch
          id="org-reporting"
          label=""
          labelHidden
          checked={isOn}
          disabled={(!isOn && !org) || disconnect.isPending}
          onCheckedChange={(on) => (on ? setAsking(true) : disconnect.mutate({ workspaceId }))}
        />
        <SettingFeedback mutation={enroll.submittedAt > disconnect.submittedAt ? enroll : disconnect} />
      </SettingRow>
      <CodingAgentsSetting org={isOn && offer?.capabilities.codingAgents ? org : null} />
      {org && (
        <ConfirmDialog
          open={isAsking}
          onOpenChange={setAsking}
          title={`Report to ${org.name}?`}
          confirmLabel="Start reporting"
          variant="go"
          pending={enroll.isPending}
          description="Once a day it receives the names of this workspace, its rooms and its agents, with what they cost and how much work they did."
          onConfirm={() =>
            enroll.mutate({ workspaceId, expectedOrgId: org.id, replaceSourceId: replaced?.sourceId })
          }
        />
      )}
    </>
  );
}

function CodingAgentsSetting({ org }: { org: { id: string; name: string } | null }) {
  const workspaceId = useActiveProjectId();
  const { data: status, refetch } = api.orgArm.codingStatus.useQuery({ workspaceId });
  const [isAsking, setAsking] = useState(false);
  const [owners, setOwners] = useState('');
  // Unlike the dialog above, this one closes only on success. After a failure it stays open with
  // the typed owners, and the error appears at their field.
  const enable = api.orgArm.codingEnable.useMutation({
    onSuccess: () => {
      setAsking(false);
      return refetch();
    },
  });
  // Asked only while the dialog is open, so nothing is looked up on this computer for it before
  // then.
  const { data: found } = api.orgArm.codingPreview.useQuery(undefined, { enabled: isAsking });
  const disable = api.orgArm.codingDisable.useMutation({ onSuccess: () => refetch() });
  // Reporting that is on keeps its row even without an organization, so that it can still be
  // switched off. The dialog is not drawn in that case.
  const isOn = status?.enabled ?? false;
  // Few businesses write programs: without an organization that counts it, this is nothing to them.
  if (!isOn && !org) return null;
  // The buttons and the text field edit the same text. A button reads the names out of it, adds
  // its owner and writes the list back, so 'one,two' plus 'three' becomes 'one, two, three'. It is
  // disabled once its owner is in the list, which prevents adding it twice.
  return (
    <SettingRow
      id="org-coding-agents"
      label="Claude Code and Codex reporting"
      description="Add what coding agents on this computer used in your organization’s repositories."
      scope={isOn ? `Counts sessions in ${status?.allowedOwners.join(', ')}.` : undefined}
    >
      <Switch
        id="org-coding-agents"
        label=""
        labelHidden
        checked={isOn}
        disabled={disable.isPending}
        onCheckedChange={(on) => (on ? setAsking(true) : disable.mutate({ workspaceId }))}
      />
      {disable.error && <SettingFeedback mutation={disable} />}
      {org && (
        <ConfirmDialog
          open={isAsking}
          onOpenChange={setAsking}
          title={`Report coding agents to ${org.name}?`}
          confirmLabel="Include them"
          variant="go"
          pending={enable.isPending}
          description="It receives daily counts of sessions, tokens and cost, for repositories of the owners you name."
          onConfirm={() => enable.mutate({ workspaceId, orgId: org.id, allowedOwners: namedIn(owners) })}
        >
          <Field
            className="mt-3"
            label="Repository owners"
            hint="With commas between them"
            error={enable.error?.message}
          >
            <Input
              placeholder="github.com/acme"
              value={owners}
              onChange={(event) => setOwners(event.target.value)}
            />
          </Field>
          {found && found.owners.length > 0 && (
            <div className="mt-2 flex flex-wrap items-center gap-1.5 text-small text-ink-2">
              On this computer:
              {found.owners.map(({ owner, sessions }) => (
                <Button
                  key={owner}
                  size="sm"
                  aria-label={`Add ${owner}`}
                  disabled={namedIn(owners).includes(owner)}
                  onClick={() => setOwners([...namedIn(owners), owner].join(', '))}
                >
                  {owner} · {countOf(sessions, 'session')}
                </Button>
              ))}
            </div>
          )}
        </ConfirmDialog>
      )}
    </SettingRow>
  );
}

/**
 * Turns the typed text into names: 'one, , two ' gives 'one' and 'two'. Splitting an empty text
 * yields one empty string, which the filter removes, so the result is an empty list. Names typed
 * twice stay in twice, and case is kept.
 */
const namedIn = (owners: string): string[] =>
  owners
    .split(',')
    .map((owner) => owner.trim())
    .filter(Boolean);
