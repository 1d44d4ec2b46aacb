import {
  Archive,
  Bell,
  BellOff,
  Compass,
  Lock,
  MessageCircle,
  Mic,
  Phone,
  Plus,
  Search,
  Trash2,
  User,
  Users,
  Video,
} from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useLocale } from '../src/foundation/LocaleProvider';
import {
  Avatar,
  Banner,
  BottomSheet,
  Button,
  Checkbox,
  Chip,
  CodeBlock,
  ConnectionDot,
  CountBadge,
  createOverlays,
  Dialog,
  EmptyState,
  FullScreenLayer,
  Highlight,
  IconButton,
  ListRow,
  OverlayRoot,
  PageHeader,
  PasswordField,
  PinField,
  ProgressBar,
  QrImage,
  QrScannerModal,
  SearchField,
  Section,
  SegmentedControl,
  SettingsRow,
  Spinner,
  Switch,
  TabBar,
  Tag,
  TextArea,
  TextField,
  Toast,
  useCloseLayer,
} from '../src/ui';
import styles from './Gallery.module.css';

const EXAMPLE_DID = 'did:quor:5f1c0a9be27d4c33a81f6be0942d77c1';

/** Shows every shared component as screens use it. */
export function Gallery() {
  const [overlays] = useState(createOverlays);
  const [tab, setTab] = useState('chats');
  const [toast, setToast] = useState<string | null>(null);
  const [open, setOpen] = useState<'sheet' | 'tall' | 'dialog' | 'call' | 'scanner' | 'lock' | null>(null);

  useEffect(() => {
    const timer = setTimeout(() => setToast(null), 2800);
    return () => clearTimeout(timer);
  }, [toast]);

  return (
    <OverlayRoot
      overlays={overlays}
      lock={open === 'lock' && <Locked onUnlock={() => setOpen(null)} />}
      above={<Toast text={toast} />}
    >
      <PageHeader
        title="Halvex"
        marks={<ConnectionDot state="ok" label="Connected" />}
        actions={
          <>
            <IconButton label="Search">
              <Search size={22} />
            </IconButton>
            <IconButton label="Add a friend">
              <Plus size={24} />
            </IconButton>
          </>
        }
      />
      <main className={styles.page}>
        <Choosers />
        <Rows toast={setToast} />
        <Part title="Layers">
          <Button onClick={() => setOpen('sheet')}>Sheet</Button>
          <Button onClick={() => setOpen('tall')}>Tall sheet</Button>
          <Button onClick={() => setOpen('dialog')}>Dialog</Button>
          <Button onClick={() => setOpen('call')}>Call</Button>
          <Button onClick={() => setOpen('scanner')}>Scanner</Button>
          <Button onClick={() => setOpen('lock')}>Lock</Button>
          <Button
            onClick={async () => {
              const text = await overlays.prompt({ title: 'Vault password', masked: true, placeholder: '••••••' });
              setToast(text === null ? 'Cancelled' : `${text.length} characters`);
            }}
          >
            Prompt
          </Button>
          <Button onClick={() => setToast('已复制 · A toast is one line, cut when it is too long for the screen')}>
            Toast
          </Button>
        </Part>
        <Buttons />
        <Marks />
        <Fields />
        <Notices />
        <Settings />
        <Part title="Codes">
          <QrImage value={`https://halvex.example/?invite=${EXAMPLE_DID}`} label="Invitation" size={180} />
          <CodeBlock onCopy={() => setToast('Copied')}>{EXAMPLE_DID}</CodeBlock>
        </Part>
        <EmptyState
          icon={<MessageCircle size={32} />}
          title="No conversations yet"
          text="Add a friend by name or code."
        >
          <Button variant="primary">Add a friend</Button>
        </EmptyState>
      </main>
      <TabBar
        active={tab}
        onSelect={setTab}
        tabs={[
          { id: 'chats', label: 'Chats', icon: <MessageCircle size={24} />, count: 128 },
          { id: 'contacts', label: 'Contacts', icon: <Users size={24} />, count: 2 },
          { id: 'discover', label: 'Discover', icon: <Compass size={24} /> },
          { id: 'profile', label: 'Me', icon: <User size={24} /> },
        ]}
      />

      {open === 'sheet' && (
        <BottomSheet flush title="小明 Ming" second="Pinned conversation" onClose={() => setOpen(null)}>
          <SettingsRow icon={<BellOff size={20} />} title="Mute" chevron={false} onPress={() => setOpen(null)} />
          <SettingsRow icon={<Archive size={20} />} title="Archive" chevron={false} onPress={() => setOpen(null)} />
          <SettingsRow
            icon={<Trash2 size={20} />}
            title="Delete conversation"
            danger
            onPress={async () => {
              const yes = await overlays.confirm({
                title: 'Delete this conversation?',
                text: 'Its messages are removed from this device only.',
                confirmLabel: 'Delete',
                danger: true,
              });
              if (yes) setOpen(null);
            }}
          />
        </BottomSheet>
      )}
      {open === 'tall' && <TallSheet onClose={() => setOpen(null)} />}
      {open === 'dialog' && (
        <Dialog
          title="Save your recovery phrase"
          text="Twelve words open your account on a new phone. Nobody else can bring it back."
          onClose={() => setOpen(null)}
          actions={<CloseButton />}
        />
      )}
      {open === 'scanner' && (
        <QrScannerModal
          onScan={(text) => {
            setToast(text);
            setOpen(null);
          }}
          onClose={() => setOpen(null)}
        />
      )}
      {open === 'call' && (
        <FullScreenLayer label="Call with Ming" stage onClose={() => setOpen(null)}>
          <div className={styles.call}>
            <Avatar name="小明" size={96} />
            <h2>小明 Ming</h2>
            <Spinner label="Calling" />
            <div className={styles.row}>
              <IconButton label="Mute" variant="filled">
                <Mic size={22} />
              </IconButton>
              <IconButton
                label="Hang up"
                variant="danger"
                onClick={async () => {
                  if (await overlays.confirm({ title: 'End the call?', confirmLabel: 'End' })) setOpen(null);
                }}
              >
                <Phone size={22} />
              </IconButton>
            </div>
          </div>
        </FullScreenLayer>
      )}
    </OverlayRoot>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.part}>
    <h2>{title}</h2>
    <div className={styles.row}>{children}</div>
  </section>
);

function CloseButton() {
  const close = useCloseLayer();
  return (
    <Button variant="primary" onClick={close}>
      Done
    </Button>
  );
}

function Choosers() {
  const { locale, setLocale } = useLocale();
  const [theme, setTheme] = useState(() => document.documentElement.dataset.theme ?? 'dark');
  useEffect(() => {
    document.documentElement.dataset.theme = theme;
  }, [theme]);
  return (
    <Part title="Look">
      <SegmentedControl
        label="Theme"
        value={theme}
        onChange={setTheme}
        options={[
          { value: 'dark', label: 'Dark' },
          { value: 'light', label: 'Light' },
        ]}
      />
      <SegmentedControl
        label="Language"
        value={locale}
        onChange={setLocale}
        options={[
          { value: 'zh', label: '中文' },
          { value: 'en', label: 'English' },
        ]}
      />
    </Part>
  );
}

function Rows({ toast }: { toast(text: string): void }) {
  return (
    <div className={styles.list}>
      <ListRow
        pinned
        avatar={<Avatar name="小明" emoji="🦊" online />}
        title="小明"
        marks={<BellOff size={14} />}
        second="明天见！带上照片 📷"
        right={['12:41', <CountBadge key="n" count={3} muted label="3 unread" />]}
        onPress={() => toast('Opened')}
        onLongPress={() => toast('Held down')}
      />
      <ListRow
        avatar={<Avatar name="Weekend hikers" group />}
        title="Weekend hikers with a name that is far too long for one line"
        marks={<Tag>Group</Tag>}
        second={
          <>
            <Tag tone="danger">@me</Tag> Ada: who brings the map?
          </>
        }
        right={['Yesterday', <CountBadge key="n" count={128} label="128 unread" />]}
        onPress={() => toast('Opened')}
      />
      <ListRow
        avatar={<Avatar name="Ada Lovelace" online />}
        title={<Highlight text="Ada Lovelace" query="love" />}
        second="Wants to be your friend"
        actions={
          <Button small variant="primary">
            Accept
          </Button>
        }
      />
    </div>
  );
}

const Buttons = () => (
  <Part title="Buttons">
    <Button variant="primary">Send</Button>
    <Button>Cancel</Button>
    <Button variant="danger" icon={<Trash2 size={18} />}>
      Delete
    </Button>
    <Button variant="primary" busy="Sending…">
      Send
    </Button>
    <Button disabled>Not now</Button>
    <Button small>Small</Button>
    <IconButton label="Call">
      <Phone size={22} />
    </IconButton>
    <IconButton label="Video call" variant="filled">
      <Video size={22} />
    </IconButton>
    <IconButton label="Mute" pressed>
      <BellOff size={22} />
    </IconButton>
  </Part>
);

function Marks() {
  const [filter, setFilter] = useState('all');
  const [on, setOn] = useState(true);
  return (
    <Part title="Marks">
      <Chip selected={filter === 'all'} onPress={() => setFilter('all')}>
        All
      </Chip>
      <Chip selected={filter === 'unread'} onPress={() => setFilter('unread')}>
        Unread
      </Chip>
      <Chip onRemove={() => {}}>小明</Chip>
      <Tag>Group</Tag>
      <Tag tone="accent">Owner</Tag>
      <Tag tone="success">Verified</Tag>
      <Tag tone="warning">@all</Tag>
      <Tag tone="danger">@me</Tag>
      <CountBadge count={7} />
      <CountBadge count={100} muted />
      <ConnectionDot state="ok" label="Connected" />
      <ConnectionDot state="wait" label="Connecting" />
      <ConnectionDot state="bad" label="Offline" />
      <Switch label="Sound" checked={on} onChange={setOn} />
      <Checkbox checked={on} onChange={setOn}>
        I have written it down <small>Nobody can bring it back</small>
      </Checkbox>
      {['Ada Lovelace', '小明', 'Grace', 'Lin', 'Noor', 'Omar', 'Pia', 'Quinn'].map((name) => (
        <Avatar key={name} name={name} size={36} />
      ))}
    </Part>
  );
}

function Fields() {
  const [text, setText] = useState('');
  const [search, setSearch] = useState('');
  const [password, setPassword] = useState('correct horse');
  const [pin, setPin] = useState('12');
  const [note, setNote] = useState('It grows\nwith its text.');
  return (
    <Part title="Fields">
      <SearchField label="Search" value={search} onChange={setSearch} />
      <TextField label="Nickname" hint="Friends see it." value={text} onChange={setText} placeholder="Ada" />
      <PasswordField
        label="Password"
        error="At least 6 characters"
        autoComplete="off"
        value={password}
        onChange={setPassword}
      />
      <TextArea label="Notice" value={note} onChange={setNote} />
      <PinField label="PIN" value={pin} onChange={setPin} />
    </Part>
  );
}

const Notices = () => (
  <section className={styles.part}>
    <h2>Notices</h2>
    <Banner title="Save your recovery phrase" action={{ label: 'Save', onPress() {} }} onClose={() => {}}>
      It is the only way back to your account.
    </Banner>
    <Banner tone="success">Back online</Banner>
    <Banner tone="warning" action={{ label: 'Retry', onPress() {} }}>
      No connection. 3 messages wait.
    </Banner>
    <Banner tone="danger" onClose={() => {}}>
      The file could not be sent.
    </Banner>
    <ProgressBar label="Uploading" value={0.4} />
    <ProgressBar label="Loading" />
  </section>
);

function Settings() {
  const [sound, setSound] = useState(true);
  const [size, setSize] = useState('md');
  return (
    <Section title="Notifications" hint="These settings stay on this device.">
      <SettingsRow
        icon={<Bell size={20} />}
        title="Message sound"
        text="A short tone while the app is open"
        toggle={{ checked: sound, onChange: setSound }}
      />
      <SettingsRow icon={<Lock size={20} />} title="App lock" value="Off" onPress={() => {}} />
      <SettingsRow title="Text size">
        <SegmentedControl
          label="Text size"
          value={size}
          onChange={setSize}
          options={[
            { value: 'sm', label: 'Small' },
            { value: 'md', label: 'Medium' },
            { value: 'lg', label: 'Large' },
          ]}
        />
      </SettingsRow>
      <SettingsRow icon={<Trash2 size={20} />} title="Delete account" danger onPress={() => {}} />
    </Section>
  );
}

function TallSheet({ onClose }: { onClose(): void }) {
  const [search, setSearch] = useState('');
  const names = Array.from({ length: 40 }, (_, n) => `Friend ${n + 1}`).filter((name) =>
    name.toLowerCase().includes(search.toLowerCase()),
  );
  return (
    <BottomSheet
      tall
      title="Forward to"
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          Forward
        </Button>
      }
    >
      <SearchField label="Search" value={search} onChange={setSearch} />
      <div className={styles.bleed}>
        {names.map((name) => (
          <ListRow key={name} avatar={<Avatar name={name} size={40} />} title={name} onPress={() => {}} />
        ))}
      </div>
    </BottomSheet>
  );
}

function Locked({ onUnlock }: { onUnlock(): void }) {
  const [pin, setPin] = useState('');
  return (
    <div className={styles.lock}>
      <Lock size={32} />
      <h2>App locked</h2>
      <PinField label="Enter any PIN" autoFocus value={pin} onChange={setPin} onComplete={onUnlock} />
    </div>
  );
}
