/** Sends a command to a child process, and waits for its answer. Only one command at a time. */
import type { ChildProcess, Serializable } from 'node:child_process';
import { once } from 'node:events';

export async function askProcess<Answer>(child: ChildProcess, command: Serializable): Promise<Answer> {
  const over = new AbortController();
  const { signal } = over;
  const exit = once(child, 'exit', { signal }).then(() => {
    throw new Error(`a process ended: ${JSON.stringify(command).slice(0, 200)}`);
  });
  exit.catch(() => {});
  try {
    child.send(command);
    const [answer] = await Promise.race([once(child, 'message', { signal }), exit]);
    return answer;
  } finally {
    over.abort();
  }
}
