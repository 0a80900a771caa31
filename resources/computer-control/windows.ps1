# Reaches other programs for the helper process: reads one JSON request from the standard input, writes one JSON answer.
$ErrorActionPreference = 'Stop'
$utf8 = New-Object System.Text.UTF8Encoding $false
Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes, System.Windows.Forms
Add-Type -Namespace Orvanta -Name Native -MemberDefinition @'
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll")] public static extern IntPtr GetAncestor(IntPtr window, uint which);
[DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
[DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int how);
[DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
'@

$automation = [System.Windows.Automation.AutomationElement]

# The console's own reader and writer follow its code page.
$reader = New-Object System.IO.StreamReader ([Console]::OpenStandardInput(), $utf8)
$request = $reader.ReadToEnd() | ConvertFrom-Json

function Answer($value) {
  $bytes = $utf8.GetBytes((ConvertTo-Json $value -Depth 8 -Compress))
  $output = [Console]::OpenStandardOutput()
  $output.Write($bytes, 0, $bytes.Length)
  $output.Flush()
  exit 0
}
function Refuse($code) { Answer @{ code = $code } }

function Get-Program($id) {
  $process = Get-Process -Id $id
  $name = $process.ProcessName
  $path = $null
  try {
    $path = $process.Path
    $description = $process.MainModule.FileVersionInfo.FileDescription
    if ($description) { $name = $description }
  } catch { }  # A program of another user keeps these to itself.
  @{ name = $name; id = $path }
}

# The window that a dialog belongs to; any other stands for itself.
function Get-Owner($window) { [Orvanta.Native]::GetAncestor($window, 3) }
function Test-Front($window) { (Get-Owner ([Orvanta.Native]::GetForegroundWindow())) -eq (Get-Owner $window) }

function Get-Windows {
  $front = [Orvanta.Native]::GetForegroundWindow()
  $owner = Get-Owner $front
  $found = $automation::RootElement.FindAll('Children', [System.Windows.Automation.Condition]::TrueCondition)
  foreach ($element in $found) {
    try {
      $at = $element.Current
      if ($at.NativeWindowHandle -eq 0 -or -not $at.Name) { continue }
      $window = [IntPtr]$at.NativeWindowHandle
      $place = $at.BoundingRectangle
      $bounds = $null
      if (-not $place.IsEmpty) {
        $bounds = @{ x = [int]$place.X; y = [int]$place.Y; width = [int]$place.Width; height = [int]$place.Height }
      }
      @{
        app = Get-Program $at.ProcessId; id = [string]$at.NativeWindowHandle; title = $at.Name; bounds = $bounds
        focused = ($window -eq $front -or $window -eq $owner); minimized = [Orvanta.Native]::IsIconic($window)
      }
    } catch { }  # It was closed meanwhile.
  }
}

function Get-Pattern($element, $kind) {
  $pattern = $null
  if ($element.TryGetCurrentPattern($kind::Pattern, [ref]$pattern)) { $pattern }
}

$longestName = 500
$longestText = 2000
# Never through the middle of a character: half of one is no text.
function Get-Start($text, $length) {
  if ($text -and $text.Length -gt $length) { $text.Substring(0, $length) -replace '[\uD800-\uDBFF]$' } else { $text }
}

function Get-Text($element, $at) {
  if ($at.IsPassword) { return $null }
  $value = Get-Pattern $element ([System.Windows.Automation.ValuePattern])
  if ($value) { return Get-Start $value.Current.Value $longestText }
  # Fields of several lines may only give their text this way.
  $document = Get-Pattern $element ([System.Windows.Automation.TextPattern])
  if ($document -and $at.ControlType.ProgrammaticName -match 'Edit|Document') {
    $document.DocumentRange.GetText($longestText)
  }
}

$walker = [System.Windows.Automation.TreeWalker]::ControlViewWalker

function Read-Window($root, $most, $deepest) {
  $elements = New-Object System.Collections.ArrayList
  $open = New-Object System.Collections.Stack
  $open.Push(@($root, -1))
  $truncated = $false
  while ($open.Count -gt 0) {
    $element, $depth = $open.Pop()
    if ($elements.Count -ge $most) { $truncated = $true; break }
    try {
      $at = $element.Current
      if ($at.IsOffscreen -and $depth -ge 0) { continue }
      if ($depth -ge 0) {
        [void]$elements.Add(@{
          role = $at.ControlType.ProgrammaticName; name = Get-Start $at.Name $longestName
          value = Get-Text $element $at; password = $at.IsPassword
          depth = $depth; enabled = $at.IsEnabled; focused = $at.HasKeyboardFocus; place = @($element.GetRuntimeId())
        })
      }
      if ($depth -ge $deepest) { $truncated = $true; continue }
      $child = $walker.GetLastChild($element)
      while ($child) { $open.Push(@($child, ($depth + 1))); $child = $walker.GetPreviousSibling($child) }
    } catch { }  # It was removed meanwhile.
  }
  @{ elements = $elements; truncated = $truncated }
}

function Find-Element($root) {
  $place = [int[]]$request.place
  $wanted = New-Object System.Windows.Automation.PropertyCondition ($automation::RuntimeIdProperty, $place)
  $element = $root.FindFirst('Descendants', $wanted)
  if (-not $element) { Refuse 'stale_ref' }
  $at = $element.Current
  $name = [string](Get-Start $at.Name $longestName)
  if ($at.ControlType.ProgrammaticName -ne $request.role -or $name -cne [string]$request.name) { Refuse 'stale_ref' }
  if ($at.IsPassword -and $request.op -eq 'type') { Refuse 'secure_field' }
  $element
}

function Invoke-Click($element) {
  $invoke = Get-Pattern $element ([System.Windows.Automation.InvokePattern])
  if ($invoke) { return $invoke.Invoke() }
  $toggle = Get-Pattern $element ([System.Windows.Automation.TogglePattern])
  if ($toggle) { return $toggle.Toggle() }
  $item = Get-Pattern $element ([System.Windows.Automation.SelectionItemPattern])
  if ($item) { return $item.Select() }
  $expand = Get-Pattern $element ([System.Windows.Automation.ExpandCollapsePattern])
  if ($expand) { return $expand.Expand() }
  $element.SetFocus()
}

function Set-Text($element) {
  $value = Get-Pattern $element ([System.Windows.Automation.ValuePattern])
  if (-not $value -or $value.Current.IsReadOnly) { Refuse 'unreachable' }
  $text = if ($request.replace) { $request.text } else { $value.Current.Value + $request.text }
  $value.SetValue($text)
  # Each kind of field ends its lines in its own way.
  if (($value.Current.Value -replace '\r\n?', "`n") -ne ($text -replace '\r\n?', "`n")) { Refuse 'unreachable' }
}

function Show-Window($window, $root) {
  if ([Orvanta.Native]::IsIconic($window)) { [void][Orvanta.Native]::ShowWindow($window, 9) }
  # Windows often refuses this to a program that isn't in front itself. Accessibility has a way of its own.
  if (-not [Orvanta.Native]::SetForegroundWindow($window)) { $root.SetFocus() }
  for ($tries = 0; -not (Test-Front $window); $tries++) {
    if ($tries -ge 20) { Refuse 'unreachable' }
    Start-Sleep -Milliseconds 50
  }
}

$names = @{
  Enter = '{ENTER}'; Tab = '{TAB}'; Space = ' '; Backspace = '{BACKSPACE}'; Delete = '{DELETE}'; Home = '{HOME}'
  End = '{END}'; PageUp = '{PGUP}'; PageDown = '{PGDN}'; Up = '{UP}'; Down = '{DOWN}'; Left = '{LEFT}'; Right = '{RIGHT}'
}

function Send-Key($window) {
  # Keys go to whoever has the focus, so it must still be this window.
  if (-not (Test-Front $window)) { Refuse 'unreachable' }
  $focused = $automation::FocusedElement
  if ($focused -and $focused.Current.IsPassword) { Refuse 'secure_field' }
  $key = $names[$request.key]
  if (-not $key) { $key = if ($request.key.Length -gt 1) { "{$($request.key)}" } else { $request.key.ToLower() } }
  $held = ''
  if ($request.primary) { $held += '^' }
  if ($request.shift) { $held += '+' }
  [System.Windows.Forms.SendKeys]::SendWait($held + $key)
}

try {
  if ($request.op -eq 'probe') { Answer @{ ok = $true } }
  if ($request.op -eq 'windows') { Answer @{ windows = @(Get-Windows) } }
  if ($request.op -eq 'apps') {
    Answer @{ apps = @(Get-Windows | ForEach-Object { @{ name = $_.app.name; id = $_.app.id; frontmost = $_.focused } }) }
  }
  if ($request.op -eq 'launch') {
    if (-not $request.app.executable) { Refuse 'unreachable' }
    if ($request.file) { Start-Process -FilePath $request.app.executable -ArgumentList "`"$($request.file)`"" }
    else { Start-Process -FilePath $request.app.executable }
    Answer @{ ok = $true }
  }
  $window = [IntPtr][long]$request.window
  $root = $automation::FromHandle($window)
  switch ($request.op) {
    'read' { Answer (Read-Window $root $request.maxElements $request.maxDepth) }
    'focus' { Show-Window $window $root }
    'click' { Invoke-Click (Find-Element $root) }
    'type' { Set-Text (Find-Element $root) }
    'key' { Send-Key $window }
    default { Refuse 'unreachable' }
  }
  Answer @{ ok = $true }
} catch {
  Refuse 'unreachable'
}
