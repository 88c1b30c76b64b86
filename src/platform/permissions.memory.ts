import { Emitter } from './emitter';
import type { Permission, PermissionAnswer } from './permissions';

export type { Permission, PermissionAnswer };

const UNDETERMINED: PermissionAnswer = {
  granted: false,
  status: 'undetermined',
  canAskAgain: true,
  expires: 'never',
};

type Name = 'location' | 'backgroundLocation' | 'notifications';

const now: Record<Name, PermissionAnswer> = {
  location: UNDETERMINED,
  backgroundLocation: UNDETERMINED,
  notifications: UNDETERMINED,
};
const onRequest: Partial<Record<Name, PermissionAnswer>> = {};
const changed = new Emitter<[Name]>();

function change(name: Name, next: PermissionAnswer): void {
  const before = now[name].status;
  now[name] = next;
  if (next.status !== before) changed.emit(name);
}

const permission = (name: Name): Permission => ({
  get: async () => now[name],
  async request() {
    fake.requests.push(name);
    change(name, onRequest[name] ?? now[name]);
    return now[name];
  },
  onChange: listener => changed.on(changedName => changedName === name && listener()),
});

export const location = permission('location');
export const backgroundLocation = permission('backgroundLocation');
export const notifications = permission('notifications');

const answer = (status: PermissionAnswer['status']): PermissionAnswer => ({
  granted: status === 'granted',
  status,
  canAskAgain: status !== 'denied',
  expires: 'never',
});

export const fake = {
  /** What the user was asked for, in order. */
  requests: [] as Name[],
  set(name: Name, status: PermissionAnswer['status']): void {
    change(name, answer(status));
  },
  /** What the user will say when asked. */
  setReply(name: Name, status: PermissionAnswer['status']): void {
    onRequest[name] = answer(status);
  },
  reset(): void {
    fake.requests = [];
    for (const name of Object.keys(now) as Name[]) {
      now[name] = UNDETERMINED;
      delete onRequest[name];
    }
  },
};
