/*
 * Shows which tools a room can use, grouped by connected account, then the built-in ones, then
 * approvals listed apart from both. Each row states the tool's effect, its last use and its
 * permission, and a standing approval can be revoked from the row. One revoke mutation serves all
 * groups: RoomTools creates the button and hands it down as a function. Below the tools, a room
 * with an operational job is offered further services to add.
 */
import { useState, type ReactNode } from 'react';
import { getToolLabel } from '#renderer/chat/model/narration/toolWords.ts';
import { counted, isOfEntry, useCatalog, useConnections } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import type { RoomAccountTool, RoomToolEffect, RoomToolPermission } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import { AddRoomServiceDialog } from './AddRoomServiceDialog.tsx';
import { AddDoor, DASHED, FRESH, Problem, Row, Rows, Section } from './paneParts.tsx';

/**
 * Typed as a full Record, so a new effect in the shared type fails to compile until it has words
 * here. The same holds for PERMISSIONS.
 */
const EFFECTS: Record<RoomToolEffect, string> = {
  reads: 'Reads',
  internal: 'Changes things in Tavrin',
  changes: 'Changes things outside',
  sends: 'Sends',
  deletes: 'Deletes',
  money: 'Moves money',
  unknown: 'Effect unknown',
};
/**
 * Shown for each permission except an 'always' that carries a grantId, where the row offers a
 * Revoke button instead.
 */
const PERMISSIONS: Record<RoomToolPermission, string> = {
  off: 'Off',
  every_time: 'Asks every time',
  always: 'Allowed',
  ask: 'Asks first',
  free: 'No approval needed',
};

/**
 * Returns the button rather than performing the revocation, so the rows need to know nothing of
 * the mutation or its pending state. The label serves only the button's accessible name.
 */
type Revoke = (grantId: string, label: string) => ReactNode;
/**
 * Account tools and built-in tools share one row. Only the three picked fields are required of
 * both; the rest, such as description and grantId, may be missing, and the row must cope with
 * that.
 */
type ShownTool = Pick<RoomAccountTool, 'effect' | 'permission' | 'lastUsedAt'> & Partial<RoomAccountTool>;

/**
 * A tool that is off stays in the list with its name struck through. 'always' without a grantId
 * shows plain "Allowed", because there is no grant to name in a revocation.
 */
const ToolRow = ({ label, tool, revoke }: { label: string; tool: ShownTool; revoke: Revoke }) => (
  <Row
    tooltip={tool.description}
    title={tool.permission === 'off' ? <s className="text-ink-3">{label}</s> : label}
    hint={`${EFFECTS[tool.effect]} · ${tool.lastUsedAt ? `used ${formatTimeAgo(tool.lastUsedAt)}` : 'not used lately'}`}
  >
    {tool.permission === 'always' && tool.grantId ? (
      <>Always allowed {revoke(tool.grantId, label)}</>
    ) : (
      <span className="text-ink-2">{PERMISSIONS[tool.permission]}</span>
    )}
  </Row>
);

/** What the room can do, and what of that it may do without asking. */
export function RoomTools() {
  useMinute();
  const { key } = useRoom();
  const { data, error } = api.programs.roomTools.useQuery(key, FRESH);
  // Refreshes after a failure too, so that a grant which no longer exists leaves the list. The
  // hook is called in the options on each render, unconditionally, as React requires.
  const withdraw = api.programs.revokeRoomToolGrant.useMutation({ onSettled: useRefreshRoom() });
  // isPending belongs to the one shared mutation, so all Revoke buttons are disabled until the
  // current revocation settles.
  const revoke: Revoke = (grantId, label) => (
    <Button
      size="sm"
      aria-label={`Revoke ${label}`}
      disabled={withdraw.isPending}
      onClick={() => withdraw.mutate({ ...key, grantId })}
    >
      Revoke
    </Button>
  );
  // An account starts unfolded if one of its tools has a grant, which brings the revocable
  // approvals into view. The Set drops a repeated name: app "Mail" with account "Mail" is written
  // once before the tool count, while two different names both appear.
  return (
    <Section title="Tools" hint="What this room can use, and what it asks you about first.">
      {data?.accounts.map(({ connectionId, app, account, status, tools }) => (
        <Disclosure
          key={connectionId}
          indent={false}
          defaultOpen={tools.some(({ grantId }) => grantId)}
          label={
            <>
              {[...new Set([app, account]), counted(tools.length, 'tool')].join(' · ')}
              {status !== 'connected' && <Pill tone="needs">Not connected</Pill>}
            </>
          }
        >
          <Rows>
            {tools.map((tool) => (
              <ToolRow key={tool.qualifiedName} label={getToolLabel(tool.name)} {...{ tool, revoke }} />
            ))}
          </Rows>
        </Disclosure>
      ))}
      {data && data.builtin.length > 0 && (
        <Disclosure indent={false} label="Built into Tavrin">
          <Rows>
            {data.builtin.map((tool) => (
              <ToolRow key={tool.label} label={tool.label} {...{ tool, revoke }} />
            ))}
          </Rows>
        </Disclosure>
      )}
      <Rows>
        {data?.otherGrants.map(({ grantId, toolName }) => (
          <Row key={grantId} title={getToolLabel(toolName)} hint="Approved for this room earlier">
            Always allowed {revoke(grantId, getToolLabel(toolName))}
          </Row>
        ))}
      </Rows>
      <Problem of={error ?? withdraw.error} />
      <AddService />
    </Section>
  );
}

/** Offers the services that the owner has an account of, to a room that has a job to use them. */
function AddService() {
  const { key } = useRoom();
  const jobs = api.programs.roomResponsibilities.useQuery(key).data;
  const connections = useConnections().data ?? [];
  // Keeps the catalogue entries matched by at least one connection. Starting from the catalogue
  // means that two accounts of the same service still give one menu entry.
  const services = (useCatalog().data ?? []).filter((entry) =>
    connections.some(({ config }) => isOfEntry(config, entry)),
  );
  // Set by the menu and cleared on close; the dialog exists only in between, so choosing a service
  // again starts it afresh.
  const [chosen, setChosen] = useState<{ id: string; name: string }>();
  // Both early returns must stay below the hooks, or the number of hooks would change between
  // renders. With jobs still undefined this also returns null, so nothing is offered before the
  // jobs are known.
  if (!jobs?.some(({ kind }) => kind === 'operational')) return null;
  // With no matching service there is nothing to put in a menu, so the user is led to the
  // connection settings instead.
  if (services.length === 0)
    return <AddDoor external to="/settings?section=connections" label="Connect a service" />;
  return (
    <>
      <Menu
        trigger={
          <Button size="sm" className={DASHED}>
            + Add a service
          </Button>
        }
      >
        {services.map((entry) => (
          <MenuItem key={entry.id} onSelect={() => setChosen(entry)}>
            {entry.name}
          </MenuItem>
        ))}
      </Menu>
      {chosen && (
        <AddRoomServiceDialog
          {...key}
          integrationId={chosen.id}
          name={chosen.name}
          onClose={() => setChosen(undefined)}
        />
      )}
    </>
  );
}
