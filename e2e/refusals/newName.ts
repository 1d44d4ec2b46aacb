let last = '';
/** A unique name that a test gives to a group or to the user. It is also a valid handle. */
export const newName = {
  get: () => last,
  choose() {
    last = `it_${Date.now().toString(36)}`;
    return last;
  },
};
