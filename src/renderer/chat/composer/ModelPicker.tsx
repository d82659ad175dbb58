/*
 * Shows the chosen model on a button and opens a menu to change it. The choices are put together
 * on each render from the stored keys, the managed state and the current selection, and a pick
 * goes straight to handleModelChange.
 */
import { ChevronDown } from 'lucide-react';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuChoice, MenuLabel } from '#renderer/ui/Menu.tsx';
import { TAVRIN_AUTO, TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import type { ChatSession } from '../session/useChatSession.ts';
import { describeSystemDefault, offeredModels, orphanModelEntry, PROVIDER_NAMES } from './modelChoices.ts';

/**
 * Stands for null, "no model chosen", inside the menu, and is turned back into null on the way
 * out.
 */
const DEFAULT = 'default';

type Choice = Pick<
  ChatSession,
  'selectedModel' | 'handleModelChange' | 'keyStatus' | 'isManaged' | 'isLoading'
>;

/** Which model answers. */
export function ModelPicker({ selectedModel, handleModelChange, keyStatus, isManaged, isLoading }: Choice) {
  const models = offeredModels(keyStatus, isManaged);
  // While loading, a stored model that is missing from the list is not yet presented as no longer
  // offered.
  const orphan = isLoading ? undefined : orphanModelEntry(selectedModel, models);
  // A mode that is already selected stays listed even when the account is not managed, so the menu
  // can still mark it.
  const options = [
    { value: DEFAULT, label: `Default (${describeSystemDefault(keyStatus, isLoading)})` },
    ...(isManaged || selectedModel === TAVRIN_AUTO ? [{ value: TAVRIN_AUTO, label: 'Tavrin Auto' }] : []),
    ...(isManaged || selectedModel === TAVRIN_PRIVATE
      ? [{ value: TAVRIN_PRIVATE, label: 'Tavrin Private' }]
      : []),
    ...[...models, ...(orphan ? [orphan] : [])].map(({ id, name, provider }) => ({
      value: id,
      label: `${name} · ${PROVIDER_NAMES[provider]}`,
      name,
    })),
  ];
  const chosen = options.find(({ value }) => value === selectedModel);
  // Only catalog entries and the orphan have a name, which leaves out the provider to keep the
  // button short. A null selection matches no option and gives "Default model".
  const shown = chosen ? ('name' in chosen ? chosen.name : chosen.label) : 'Default model';
  return (
    <Menu
      side="top"
      trigger={
        <Button variant="quiet" size="sm" aria-label={`Model: ${shown}`}>
          <span className="max-w-36 truncate leading-normal">{shown}</span>
          <ChevronDown />
        </Button>
      }
    >
      <MenuLabel>Model</MenuLabel>
      <MenuChoice
        label="Model"
        value={selectedModel ?? DEFAULT}
        onValueChange={(value) => handleModelChange(value === DEFAULT ? null : value)}
        options={options}
      />
    </Menu>
  );
}
