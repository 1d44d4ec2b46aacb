let last = '';
/** A unique name for what the current round creates. It is also a valid handle. */
export const newName = {
  get: () => last,
  choose() {
    last = `it_${Date.now().toString(36)}`;
    return last;
  },
};
