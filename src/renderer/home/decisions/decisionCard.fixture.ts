import type { DecisionCard } from '#shared/feed/index.ts';

const NOTHING = {
  statusChip: null,
  meta: null,
  what: null,
  agentName: null,
  agentAvatar: null,
  priority: null,
  href: null,
  rank: 2000,
  ageMs: 720_000,
  teammate: null,
};

type Given = Pick<DecisionCard, 'kind' | 'title' | 'actions'> & Partial<DecisionCard>;

const cardOf = (card: Given): DecisionCard => ({
  ...NOTHING,
  id: `${card.kind}:1`,
  decisionKey: `${card.kind}:1`,
  source: { type: 'workflow_run', id: 'run' },
  lifecycle: 'awaiting_review',
  ...card,
});

/** A run that waits at a panel. */
export const panelCard = (
  panelType: string,
  props: Record<string, unknown>,
  card: Partial<DecisionCard> = {},
): DecisionCard =>
  cardOf({
    id: 'question:run:input',
    kind: 'question',
    lifecycle: 'awaiting_input',
    title: typeof props.question === 'string' ? props.question : 'Needs your approval',
    actions: [
      {
        id: 'answer',
        label: 'Answer',
        tone: 'primary',
        resolves: { via: 'runs.provideInput', runId: 'run', inputId: 'input', answer: '' },
      },
    ],
    panel: { inputId: 'input', panelType, props },
    ...card,
  });

export const todoCard = cardOf({
  id: 'todo:van',
  kind: 'todo',
  title: 'Renew the insurance on the van',
  statusChip: 'Due tomorrow',
  source: { type: 'todo', id: 'van' },
  lifecycle: 'manual_task',
  recommendedActionId: 'done',
  actions: [
    { id: 'done', label: 'Mark done', tone: 'primary', resolves: { via: 'todos.complete', todoId: 'van' } },
    {
      id: 'run',
      label: 'Run with agent',
      tone: 'ghost',
      resolves: {
        via: 'todos.run',
        todoId: 'van',
        title: 'Renew the insurance on the van',
        description: null,
        dueDate: '2027-01-02',
      },
    },
    {
      id: 'open',
      label: 'Open',
      tone: 'ghost',
      resolves: { via: 'navigate', href: '/operations?scope=todos' },
    },
  ],
});

/** A step whose result waits for its yes. */
export const stepCard = cardOf({
  id: 'approval:1',
  kind: 'approval',
  lifecycle: 'awaiting_approval',
  title: 'Review the result before it goes on',
  what: 'Two late invoices.',
  actions: [
    {
      id: 'approve',
      label: 'Approve',
      tone: 'primary',
      resolves: { via: 'runs.approve', runId: 'run', stepId: 'step', approved: true },
    },
    {
      id: 'reject',
      label: 'Reject',
      tone: 'ghost',
      resolves: { via: 'runs.approve', runId: 'run', stepId: 'step', approved: false },
    },
  ],
});
