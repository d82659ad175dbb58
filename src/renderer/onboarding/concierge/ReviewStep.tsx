/*
 * Lets the owner edit, skip or approve each part of the proposed kit before it is set up. useCards
 * wraps each proposed value with a decision and gives back the cards to draw along with the values
 * still approved. Edits and decisions in a Card go up through onChange into that state, so the
 * submit button gathers what is on screen without reading the cards. PackCard, AgentCard,
 * PlaybookCard and ContextFileCard supply only the looks and the editable fields of the shared
 * Card.
 */
import { Check, Pencil, X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import type { ApprovedProposal, ConciergeProposal } from '#shared/onboarding/index.ts';
import { ROWS, Step } from '#renderer/ui/Step.tsx';
import { IconTile } from '../OnboardingIcon.tsx';

type Decision = 'approve' | 'skip';

/**
 * A skipped item keeps its value, edits included, so approving it again brings back what the owner
 * had written.
 */
interface Reviewed<Value> {
  value: Value;
  decision: Decision;
}
/**
 * Value and decision are reported together: an edit passes the decision through unchanged, and a
 * skip passes the value through.
 */
type CardProps<Value> = Reviewed<Value> & { onChange: (value: Value, decision: Decision) => void };

/**
 * Everything proposed starts out approved, so an owner who touches nothing submits the whole kit.
 */
const approved = <Value,>(value: Value): Reviewed<Value> => ({ value, decision: 'approve' });
/**
 * Strips the decisions again: A approved, B skipped and C approved gives [A, C], in the proposed
 * order.
 */
const kept = <Value,>(items: Reviewed<Value>[]) =>
  items.filter(({ decision }) => decision === 'approve').map(({ value }) => value);

/** The cards of one kind, and what the owner has kept of them. */
function useCards<Value>(proposed: Value[]) {
  // The proposal is read on the first render only. A new one shows up only when the step is
  // mounted again.
  const [items, setItems] = useState(() => proposed.map(approved));
  const cards = items.map((item, at): CardProps<Value> => ({
    ...item,
    // with() copies the array and replaces one position. Cards are never added or removed, only
    // marked, so the position stays that of the same item.
    onChange: (value, decision) => setItems(items.with(at, { value, decision })),
  }));
  // The const assertion types this as a pair, so that callers can destructure cards and kept
  // values separately.
  return [cards, kept(items)] as const;
}

interface ReviewStepProps {
  workspaceId: string;
  proposal: ConciergeProposal;
  isCommitting: boolean;
  error: string | undefined;
  onSubmit: (approved: ApprovedProposal) => void;
  onBack: () => void;
}

export function ReviewStep({
  workspaceId,
  proposal,
  isCommitting,
  error,
  onSubmit,
  onBack,
}: ReviewStepProps) {
  const [packs, suggestedPackIds] = useCards(proposal.suggestedPackIds);
  // A single item goes through the same list logic as a list of nought or one. If the agent was
  // not proposed or was skipped, the kept list is empty and agent is undefined; the playbook below
  // works the same way.
  const [agents, [agent]] = useCards(proposal.agent ? [proposal.agent] : []);
  const [playbooks, [playbook]] = useCards(proposal.playbook ? [proposal.playbook] : []);
  const [files, contextFiles] = useCards(proposal.contextFiles);
  // They were asked for by the program, and go with it.
  const requiredConnections = packs.length > suggestedPackIds.length ? [] : proposal.requiredConnections;
  // Sends the edited values of what was kept. With one pack proposed and skipped, the length check
  // above is 1 > 0, so the connections go out as an empty list.
  const submit = () => onSubmit({ agent, playbook, contextFiles, suggestedPackIds, requiredConnections });
  return (
    <Step
      title="Your starter kit"
      text={proposal.reasoning}
      error={error}
      onBack={isCommitting ? undefined : onBack}
      actions={
        <Button variant="accent" pending={isCommitting} onClick={submit}>
          {isCommitting ? 'Setting up…' : 'Set up my kit'}
        </Button>
      }
    >
      <div className={ROWS} inert={isCommitting}>
        {packs.map((card) => (
          <PackCard key={card.value} workspaceId={workspaceId} {...card} />
        ))}
        {agents[0] && <AgentCard {...agents[0]} />}
        {playbooks[0] && <PlaybookCard {...playbooks[0]} />}
        {[...files.entries()].map(([at, card]) => (
          <ContextFileCard key={at} {...card} />
        ))}
      </div>
    </Step>
  );
}

/**
 * The proposal holds just the pack's id, so name and contents are fetched here, with "…" as the
 * name until they arrive. No fields are passed to Card, which leaves a pack without an edit
 * button: it can only be kept or skipped.
 */
function PackCard({ workspaceId, ...card }: CardProps<string> & { workspaceId: string }) {
  const { data: pack } = api.solutionPacks.getById.useQuery({ workspaceId, packId: card.value });
  return (
    <Card {...card} icon="sparkles" label="Ready-made" name={pack?.name ?? '…'}>
      <p>{pack?.description}</p>
      {pack && (
        <p>
          <b className="font-medium text-ink">Brings:</b>{' '}
          {[...pack.agents, ...pack.playbooks].map(({ name }) => name).join(', ')}
        </p>
      )}
      {pack && pack.prerequisites.length > 0 && (
        <p>
          <b className="font-medium text-ink">Needs:</b> {pack.prerequisites.join('; ')}
        </p>
      )}
    </Card>
  );
}

/**
 * Name and role are one-line inputs; the description has a fourth entry, the row count, and so
 * gets a text area.
 */
const AgentCard = (card: CardProps<NonNullable<ConciergeProposal['agent']>>) => (
  <Card
    {...card}
    icon="agent"
    label="Agent"
    name={card.value.name}
    fields={[
      ['name', 'Agent name', 80],
      ['role', 'Role', 120],
      ['description', 'Description', 500, 3],
    ]}
  >
    <p>
      <b className="font-medium text-ink">Role:</b> {card.value.role}
    </p>
    <p>{card.value.description}</p>
  </Card>
);

const PlaybookCard = (card: CardProps<NonNullable<ConciergeProposal['playbook']>>) => (
  <Card
    {...card}
    icon="workflow"
    label="Workflow"
    name={card.value.name}
    fields={[
      ['name', 'Workflow name', 80],
      ['description', 'Description', 500],
      ['instructions', 'Instructions', 4000, 5],
    ]}
  >
    <p>{card.value.description}</p>
  </Card>
);

/**
 * The parent keys these cards by position, not by title. The title can be edited, and a key made
 * from it would remount the card on each keystroke and close its editor. The label is the domain
 * with a capital, "sales" becoming "Sales".
 */
const ContextFileCard = (card: CardProps<ConciergeProposal['contextFiles'][number]>) => (
  <Card
    {...card}
    icon="book"
    label={card.value.domain.charAt(0).toUpperCase() + card.value.domain.slice(1)}
    name={card.value.title}
    fields={[
      ['title', 'Title', 120],
      ['content', 'Content', 8000, 6],
    ]}
  >
    <p className="line-clamp-3">{card.value.content}</p>
  </Card>
);

interface CardLook<Value> {
  icon: string;
  label: string;
  name: string;
  /**
   * The placeholder also serves as the field's accessible name. Giving rows selects a text area,
   * leaving it out a one-line input.
   */
  fields?: [key: keyof Value & string, placeholder: string, maxLength: number, rows?: number][];
  children: ReactNode;
}

/**
 * Shows an item in one of three forms: read, edited or skipped. It holds no copy of the value, so
 * the heading and text follow the edits as they are typed.
 */
function Card<Value>({
  value,
  decision,
  onChange,
  icon,
  label,
  name,
  fields,
  children,
}: CardProps<Value> & CardLook<Value>) {
  // Skipping hides the editor without resetting this, so a card skipped in the middle of an edit
  // opens in its editor again when approved.
  const [isEditing, setEditing] = useState(false);
  const isSkipped = decision === 'skip';
  return (
    <section aria-label={`${label}: ${name}`} className="py-3">
      <div className="flex items-center gap-2">
        <IconTile name={icon} className="mr-1" />
        <h2 className={cn('truncate text-title', isSkipped && 'text-ink-2 line-through')}>{name}</h2>
        <Pill className="border border-line-2 bg-transparent">{label}</Pill>
        {isSkipped && <Pill>Skipped</Pill>}
        <span className="flex-1" />
        {fields && !isEditing && !isSkipped && (
          <IconButton icon={Pencil} label="Edit" onClick={() => setEditing(true)} />
        )}
        <IconButton
          icon={isSkipped ? Check : X}
          label={isSkipped ? 'Approve' : 'Skip'}
          onClick={() => onChange(value, isSkipped ? 'approve' : 'skip')}
        />
      </div>
      {!isSkipped && !isEditing && (
        <div className="grid gap-1 pl-11 text-ui wrap-anywhere text-ink-2">{children}</div>
      )}
      {!isSkipped && isEditing && (
        <div className="mt-2 grid gap-2 pl-11">
          {fields?.map(([key, placeholder, maxLength, rows], at) => {
            // Props common to both kinds of input. The first field takes the focus when the editor
            // opens.
            const shared = {
              placeholder,
              maxLength,
              'aria-label': placeholder,
              autoFocus: at === 0,
              value: String(value[key]),
              // Each keystroke goes to the parent as a copy of the value with one key replaced.
              // "Done" therefore only closes the editor, and there is no draft to discard.
              onChange: ({ target }: { target: { value: string } }) =>
                onChange({ ...value, [key]: target.value }, decision),
            };
            return rows ? <TextArea key={key} rows={rows} {...shared} /> : <Input key={key} {...shared} />;
          })}
          <Button size="sm" className="w-fit" onClick={() => setEditing(false)}>
            Done
          </Button>
        </div>
      )}
    </section>
  );
}
