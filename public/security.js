/**
 * The security notes, in Chinese and English. What is promised here has to be true of the code:
 * docs/security/external-wording.md says on what each statement rests.
 */
(() => {
  // Both languages need the same keys, since `render` reads each one unchecked: a missing `can`
  // list would make `fillList` throw, and a missing title would show as "undefined". The texts are
  // inserted as plain text, so markup in them would appear literally.
  const COPY = {
    zh: {
      docTitle: 'Halvex 安全说明',
      title: 'Halvex 安全说明',
      subtitle: '写给内测用户和评审者的公开说明，不是审计报告。',
      canTitle: '我们能承诺的',
      can: [
        '一对一消息正文端到端加密，中继只转发密文。',
        '握手采用后量子混合方案（PQXDH），之后使用双棘轮；加密核心开源，位于代码仓库的 src/crypto/core 目录。',
        '推送通知不含消息正文，只负责唤醒应用。',
        '加密备份包含解密后的聊天记录，但不含会话密钥；备份密码不会被保存。',
      ],
      cannotTitle: '我们不承诺、也还没做完的',
      cannot: [
        '并非毫无泄露：中继能看到谁在给谁写信、信封大小和时间；好友请求以及群名称、头像、成员和公告对中继也是可读的。通话中的六位数字能识破只是居中转接的人（碰巧一致的机会是百万分之一），但挡不住先试约一百万个证书的人，而那只需几秒。',
        '还没有外部审计报告，因此请不要称本应用“已通过审计”。',
        '形式化证明尚未完成。',
        '这不是其他通讯软件协议库的实现。',
        '目前还不能在多台设备上同时登录，换设备前请先抄下恢复助记词。账号从一台设备直接迁移到另一台时，双方会显示六位数字；夹在中间的人每尝试一百万次才会碰巧一致一次。',
        '群聊是过渡方案，不是产品级的 MLS。',
        '为了省电，应用不发送掩护流量。',
      ],
      auditTitle: '给审计用的入口',
      auditBody:
        '威胁模型：代码仓库中的 docs/security/threat-model.md；审计清单：docs/security/audit-checklist.md；经核准的对外表述：external-wording.md。',
      back: '返回 Tillwick',
    },
    en: {
      docTitle: 'Halvex security notes',
      title: 'Halvex security notes',
      subtitle: 'Public notes for beta users and reviewers. This is not an audit report.',
      canTitle: 'What we can claim',
      can: [
        'The text of one-to-one messages is end-to-end encrypted. Relays forward only ciphertext.',
        'Handshakes use a post-quantum hybrid (PQXDH), and a double ratchet follows. The crypto core is open source: src/crypto/core in the code repository.',
        'Push notifications carry no message text. They only wake the app.',
        'Encrypted backups hold your decrypted history, but no session keys. The backup password is not stored.',
      ],
      cannotTitle: 'What we do not claim / is unfinished',
      cannot: [
        'Not free of leaks: relays see who writes to whom, how large the envelopes are, and when. They can also read friend requests, and the names, photos, members and notices of groups. The six digits of a call unmask whoever merely passes it on (by chance they match once in a million calls), but not somebody who first tries about a million certificates, which takes seconds.',
        'There is no outside audit report yet, so please do not call the app audited.',
        'Formal proofs are not finished.',
        'This is not an implementation of another messenger’s protocol library.',
        'You cannot be signed in on several devices at once yet. Write down your recovery words before you change devices. When an account moves straight from one device to another, both show six digits: somebody in between matches them once in a million attempts.',
        'Groups use a transitional scheme, not product-grade MLS.',
        'The app sends no cover traffic, to save battery.',
      ],
      auditTitle: 'For auditors',
      auditBody:
        'Threat model: docs/security/threat-model.md in the code repository. Audit checklist: docs/security/audit-checklist.md. Approved external wording: external-wording.md.',
      back: 'Back to Tillwick',
    },
  };
  // Renaming this key would lose the choices already saved in browsers.
  const STORED = 'halvex_locale_v1';
  // Accepts only the two exact codes, which are also the keys of `COPY`. So "zh-CN", "EN", and the
  // null of an absent parameter or entry are all refused.
  const isLocale = (value) => value === 'zh' || value === 'en';
  const element = (id) => document.getElementById(id);

  // The address comes first, then the saved choice, then the browser. With `?lang=en` the page is
  // English even if "zh" is stored, and the stored value stays as it was. With `?lang=fr` the
  // search goes on to storage.
  function detectLocale() {
    try {
      const asked = new URLSearchParams(location.search).get('lang');
      if (isLocale(asked)) return asked;
      const stored = localStorage.getItem(STORED);
      if (isLocale(stored)) return stored;
    } catch {
      // Storage is blocked: the browser's language decides.
    }
    // Matches by prefix, so "zh-TW" gives Chinese, while "fr-FR" gives English. A browser that
    // reports no language gets Chinese.
    return (navigator.language || 'zh').toLowerCase().startsWith('zh') ? 'zh' : 'en';
  }

  // Replaces the old items instead of appending, so that switching languages repeatedly doesn't
  // pile up both lists.
  function fillList(list, statements) {
    list.replaceChildren(
      ...statements.map((statement) => {
        const item = document.createElement('li');
        item.textContent = statement;
        return item;
      }),
    );
  }

  // Runs at the start and again after each accepted click, so it has to set everything that
  // depends on the language. An id missing from the page makes it throw there, and what follows
  // stays in the previous language.
  function render(locale) {
    const copy = COPY[locale] ?? COPY.zh;
    // Tells screen readers and font selection which language the text is in.
    document.documentElement.lang = locale === 'en' ? 'en' : 'zh-CN';
    document.title = copy.docTitle;
    element('t-title').textContent = copy.title;
    element('t-subtitle').textContent = copy.subtitle;
    element('t-can-title').textContent = copy.canTitle;
    fillList(element('t-can-list'), copy.can);
    element('t-cannot-title').textContent = copy.cannotTitle;
    fillList(element('t-cannot-list'), copy.cannot);
    element('t-audit-title').textContent = copy.auditTitle;
    element('t-audit-body').textContent = copy.auditBody;
    element('t-back').textContent = copy.back;
    for (const button of document.querySelectorAll('[data-locale]')) {
      // Writes "false" on the other button too, which marks it as a toggle that is off.
      button.setAttribute('aria-pressed', String(button.dataset.locale === locale));
    }
  }

  render(detectLocale());
  const languages = element('lang-switch');
  // Revealed only now that the first text is in place.
  languages.hidden = false;
  languages.addEventListener('click', (event) => {
    // The click may land on an element inside a button, so this looks upwards for the code. A
    // click between the buttons gives undefined, which the next check drops.
    const locale = event.target.closest?.('[data-locale]')?.dataset.locale;
    if (!isLocale(locale)) return;
    try {
      // The app reads the same key, and starts in this language next time.
      localStorage.setItem(STORED, locale);
    } catch {
      // The choice then holds for this visit.
    }
    // Stands outside the `try`, so the language changes even if saving failed.
    render(locale);
  });
})();
