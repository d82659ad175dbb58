import type { RichForm } from '#shared/schemas/richForm.ts';

/** A form that the window opens by itself, without an agent having asked. */
export interface FormTemplate {
  id: string;
  /** Typed after "/" in the composer. */
  command: string;
  label: string;
  description: string;
  form: RichForm;
  values?: Record<string, unknown>;
  /** Turns what was filled in into a message; without it the fields are listed. */
  summarize?: (values: Record<string, unknown>) => string;
  /** In place of a message. */
  submitAction?: 'create_todo';
}

const field = { required: false, width: 'half' };

const newTodo: FormTemplate = {
  id: 'new-todo',
  command: 'todo',
  label: 'New to-do',
  description: 'Add something to your to-dos',
  submitAction: 'create_todo',
  form: {
    title: 'New to-do',
    layout: 'two_column',
    presentation: 'inline',
    derived: [],
    submitLabel: 'Add to-do',
    groups: [
      {
        key: 'todo',
        label: '',
        fields: [
          { key: 'title', type: 'text', label: 'What has to be done?', required: true },
          {
            ...field,
            key: 'priority',
            type: 'select',
            label: 'Priority',
            value: 'medium',
            options: [
              { value: 'high', label: 'High' },
              { value: 'medium', label: 'Medium' },
              { value: 'low', label: 'Low' },
            ],
          },
          { ...field, key: 'dueDate', type: 'date', label: 'Due' },
          { key: 'description', type: 'textarea', label: 'Details', required: false, rows: 3 },
        ],
      },
    ],
  },
};

const templates = new Map([[newTodo.id, newTodo]]);

/** Makes a form known to every chat. What it returns takes it back. */
export function registerFormTemplate(template: FormTemplate): () => void {
  templates.set(template.id, template);
  return () => {
    if (templates.get(template.id) === template) templates.delete(template.id);
  };
}

export const findFormTemplate = (id: string): FormTemplate | undefined => templates.get(id);

export const listFormTemplates = (): FormTemplate[] => [...templates.values()];
