/*
 * Asks the API to convert an artifact and, on success, refreshes the artifact list and offers the
 * way to the new copy.
 */
import { WandSparkles } from 'lucide-react';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';

interface ConvertProps {
  artifactId: string;
  /** Called with the id of the editable copy. */
  onConverted: (id: string) => void;
}

export function ConvertToTiptapButton({ artifactId, onConverted }: ConvertProps) {
  const utils = api.useUtils();
  const { mutate, isPending } = api.artifacts.convertToTiptap.useMutation({
    onMutate: fromHere,
    // The third argument is what fromHere returned when the mutation began.
    onSuccess({ id, warnings }, _sent, leadOn) {
      // Two warnings add " (2 fidelity warnings)"; none adds nothing.
      const losses = warnings.length > 0 ? ` (${countOf(warnings.length, 'fidelity warning')})` : '';
      const done = `Converted to AI-editable document${losses}`;
      void utils.artifacts.list.invalidate();
      // The toast appears only if leadOn returns a truthy value; onConverted is handed over, not
      // called here.
      if (leadOn(done, () => onConverted(id))) toast.success(done);
    },
    onError: ({ message }) => toast.error(`Could not convert: ${message}`),
  });
  return (
    <Button size="sm" pending={isPending} onClick={() => mutate({ artifactId })}>
      {!isPending && <WandSparkles />}
      Convert to AI-editable
    </Button>
  );
}
