import { ArrowRight, Bot, BookOpen, FileText, type LucideIcon } from 'lucide-react';
import { useNavigate } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import type { CreatedEntity } from '../model/activity/createdEntities.ts';

const routes = new Map<string, [route: string, icon: LucideIcon]>([
  ['artifact', ['/artifacts', FileText]],
  ['agent', ['/agents', Bot]],
  ['playbook', ['/playbooks', BookOpen]],
]);

/** The way to what a reply created. */
export function CreatedEntityLinks({ entities }: { entities: readonly CreatedEntity[] }) {
  const navigate = useNavigate();
  const links = entities.flatMap(({ id, entityType, name }) => {
    const [route, Icon = FileText] = routes.get(entityType) ?? [];
    return route ? [{ id, name, path: `${route}/${encodeURIComponent(id)}`, Icon }] : [];
  });
  if (links.length === 0) return null;
  return (
    <div className="mt-2 flex flex-wrap gap-2">
      {links.map(({ id, name, path, Icon }) => (
        <Button key={id} size="sm" title={name} onClick={() => void navigate(path)}>
          <Icon />
          <span className="max-w-72 truncate leading-normal">{name}</span>
          <ArrowRight />
        </Button>
      ))}
    </div>
  );
}
