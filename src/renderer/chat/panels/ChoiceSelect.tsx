import { Select, type SelectOption } from '#renderer/ui/Select.tsx';

interface ChoiceSelectProps {
  options: readonly SelectOption<string>[];
  /** Empty while nothing is chosen. */
  value: string;
  onChange: (value: string) => void;
  /** Also the first entry, which takes the choice back. */
  placeholder: string;
  disabled?: boolean;
  size?: 'md' | 'sm';
  className?: string;
  'aria-label'?: string;
}

const NONE = 'none';

/** Chooses one of the options that a form came with, or none. */
export function ChoiceSelect({ options, value, onChange, placeholder, ...rest }: ChoiceSelectProps) {
  const chosen = options.findIndex((option) => option.value === value);
  return (
    <Select
      {...rest}
      // By place: what an agent offers may be empty or there twice.
      options={[
        { value: NONE, label: placeholder },
        ...options.map(({ label }, index) => ({ value: String(index), label })),
      ]}
      placeholder={placeholder}
      value={chosen === -1 ? null : String(chosen)}
      onValueChange={(place) => onChange(place === NONE ? '' : (options[Number(place)]?.value ?? ''))}
    />
  );
}
