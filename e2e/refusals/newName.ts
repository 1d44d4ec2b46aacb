let last = '';
/** A unique name that a test gives to a group, a file or the user, or writes in a message. It is also a valid handle. */
export const newName = {
  get: () => last,
  choose() {
    last = `it_${Date.now().toString(36)}`;
    return last;
  },
};
